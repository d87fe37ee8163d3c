/*
 * Lists what pages can ask of the desktop program and carries out their calls. The list has two
 * uses: `installBridge` needs the name, kind and value of a member to build the page's side, while
 * `answerPage` needs its `answer` and `answerToError`. The name connects the two, because the
 * page's function sends it along with the arguments. Failures are turned into answers in one
 * place, `answerPage`, so the members themselves simply throw.
 */
import { existsSync } from 'node:fs'
import { getSystemTimezone, nowUnix, nowUtc } from '../../core/dates.ts'
import { textOf } from '../../core/text.ts'
import { statOf } from '../../src/db/files.ts'
import { hardwareFingerprintService } from '../../src/setup/fingerprint.ts'
import type { DesktopApp } from '../desktopApp.ts'
import {
  type DocumentOptions,
  exportPdf,
  type FileToSave,
  printHtml,
  saveFileDialog,
} from '../services/documents.ts'
import { VERSION } from '../services/installation.ts'
import { checkLocalDbQuery, localDbQuery } from '../services/localCache/query.ts'
import type { NetworkChoice } from '../services/networkConfig.ts'
import { requestServer } from '../services/serverRequests.ts'
import { checkClockSync, desktopLogin } from '../services/signIn.ts'
import type { PageMember } from './page.ts'

/** A member of the object through which pages call this program. */
export interface Member extends PageMember {
  /**
   * Missing for the kinds `const` and `local`, which the page handles itself. The parameter type
   * `never[]` lets functions with different parameters fit this one signature.
   */
  answer?(...args: never[]): unknown
  /** Turns an error into the answer for the page. Without it, the page gets the error itself. */
  answerToError?(error: Error): object
}

type Answer = Member['answer']

/**
 * The value is computed while the list is built, so `run` holds the time of that moment and not
 * the time at which a page reads it.
 */
const constant = (name: string, value: unknown): Member => ({ name, kind: 'const', value })
/**
 * Has no `answerToError`: after an error is logged it is thrown again, and the page's function
 * discards it.
 */
const send = (name: string, answer: Answer): Member => ({ name, kind: 'send', answer })

const refused = ({ message }: Error): object => ({ success: false, error: message })
/**
 * By default a failure reaches the page as a normal answer with `success: false`, not as a
 * rejected promise. Passing `undefined` also selects that default, so `localDbQuery`, which hands
 * over the error itself, is written as a plain object.
 */
const call = (name: string, answer: Answer, answerToError: Member['answerToError'] = refused): Member => ({
  name,
  kind: 'call',
  answer,
  answerToError,
})
/**
 * Makes the page put its session token before its own arguments: a page that calls
 * `validateBackup(file, password)` reaches the answer as `(token, file, password)`. The token is
 * null if the page has stored none.
 */
const withSession = (member: Member): Member => ({ ...member, needsSession: true })

/**
 * Sets `canceled` to true, unlike `notSaved`, so a page that looks only at this field goes on as
 * if no path had been chosen.
 */
const noChoice = ({ message }: Error): object => ({ canceled: true, error: message })
const notSaved = ({ message }: Error): object => ({ canceled: false, error: message })
const notValid = ({ message }: Error): object => ({ valid: false, error: message })
const notCreated = ({ message }: Error): object => ({ success: false, canceled: false, error: message })
const notRead = ({ message }: Error): object => ({ error: message })
/**
 * Uses `||`, so an empty message or code is replaced as well. The similar fallback in
 * `installBridge` applies only if the call itself is rejected and this answer never arrives.
 */
const notSignedIn = ({ message, code }: Error & { code?: string }): object => ({
  success: false,
  message: message || 'حدث خطأ غير متوقع أثناء تسجيل الدخول.',
  code: code || 'UNKNOWN_ERROR',
})

const NO_UPDATES = { disabled: true, message: 'Online updates are permanently disabled.' }

/**
 * The services are taken from `app` once, while the list is built. `app.mainWindow` and
 * `app.serverUrl` are read during each call instead, so the members follow a window or an address
 * that changes later.
 */
export function bridgeMembers(app: DesktopApp): Member[] {
  const { shell, network, identity, backupService, localDatabase, desktopCentralClient } = app
  // Returns a function, because `open('/first-run')` already runs while the list is built. The
  // page must not open before the member is called.
  const open = (path: string) => () => app.openPage(path)

  return [
    constant('isDesktop', true),
    constant('run', nowUtc()),
    constant('platform', process.platform),
    constant('version', VERSION),
    constant('appTitle', 'VUVIDAZUR AZE — Windows Desktop Edition'),

    send('minimize', () => app.mainWindow?.minimize()),
    send('maximize', () => app.mainWindow?.toggleMaximized()),
    send('close', () => app.mainWindow?.hide()),

    call('getDeviceFingerprint', () => hardwareFingerprintService.getDeviceFingerprint()),
    call(
      'desktopLogin',
      async (credentials: unknown) => {
        // Read once, so that the company is remembered with the address that was used for signing
        // in, even if `app.serverUrl` changes during the wait.
        const { serverUrl } = app
        const result = await desktopLogin(serverUrl, credentials)
        if (result.success) app.rememberCompany(result.data, serverUrl)
        return result
      },
      notSignedIn,
    ),
    call('getRememberedIdentity', () => identity.read()),
    call('saveRememberedIdentity', (person: unknown) => identity.save(person)),
    call('clearRememberedIdentity', () => identity.clear()),

    call('syncMetadata', (token?: string) => desktopCentralClient.syncMetadata(token)),
    call('getLocalCompanyInfo', () => desktopCentralClient.getLocalCompanyInfo()),
    {
      name: 'localDbQuery',
      kind: 'call',
      // Without `answerToError` the page's promise is rejected. A successful query returns the
      // bare result, for example `{ n: 0 }`, which has no `success` field to report a failure
      // with.
      answer(method: unknown, sql: unknown, params: unknown) {
        checkLocalDbQuery(method, sql)
        return localDbQuery(localDatabase, method, sql, params)
      },
    },

    call('chooseBackupSavePath', (name?: string) => backupService.chooseSavePath(name), noChoice),
    call('chooseBackupOpenPath', () => backupService.chooseOpenPath(), noChoice),
    withSession(
      call(
        'createBackup',
        (token: unknown, options?: { path?: string }) => backupService.createBackup(token, options?.path),
        notCreated,
      ),
    ),
    withSession(
      call(
        'validateBackup',
        (token: unknown, file: unknown, password?: unknown) =>
          backupService.validateBackup(token, file, password),
        notValid,
      ),
    ),
    withSession(
      call('restoreBackup', (token: unknown, file: unknown, password?: unknown) =>
        backupService.restoreBackup(token, file, password),
      ),
    ),

    call('printDocument', async ({ silent = false, deviceName = '' }: DocumentOptions = {}) => {
      await app.mainWindow?.print({ silent, deviceName })
      return { success: true }
    }),
    call('printHtml', (html: string, options?: DocumentOptions) => printHtml(shell, html, options)),
    call('exportPdf', (html: string, options?: DocumentOptions) => exportPdf(shell, html, options)),
    call('saveFileDialog', (file?: FileToSave) => saveFileDialog(shell, file), notSaved),

    call('getSystemTimezone', getSystemTimezone),
    call('getDeviceTime', () => ({ iso: nowUtc(), unix: nowUnix(), timezone: getSystemTimezone() })),
    call('checkClockSync', () => checkClockSync(app.serverUrl)),

    send('openExternal', (address: unknown) => app.openExternal(address)),
    { name: 'checkNetworkStatus', kind: 'local' },
    send('openSetupWizard', open('/first-run')),
    send('openDesktopLogin', open('/desktop-login')),
    send('openDashboard', open('/app/dashboard')),
    send('loadUrl', (target: unknown) => app.loadUrl(textOf(target))),

    call('selectDataDirectory', async (currentPath?: string) => {
      // The dialog shows folders of this computer, but a client's data is kept by a server on
      // another one. The page gets this as `success: false` with the message, without a `canceled`
      // field.
      if (app.isClient)
        throw new Error('بيانات الشركة محفوظة على الجهاز الرئيسي. يرجى اختيار مجلدها من ذلك الجهاز.')
      const selectedPath = await shell.choosePath('folder', {
        title: 'اختر مجلد تخزين بيانات الأعمال (QORVELIUM Data)',
        proposal: currentPath || (existsSync('D:\\') ? 'D:\\' : 'C:\\'),
      })
      return selectedPath ? { canceled: false, selectedPath } : { canceled: true }
    }),
    call(
      'getDataConfig',
      async () => {
        // Asks the server instead of reading local files, so a client gets the configuration of
        // the server it uses. A reply that is not JSON also ends in `notRead`.
        const response = await requestServer(`${app.serverUrl}/api/setup/status`)
        return ((await response.json()) as { data?: object }).data
      },
      notRead,
    ),
    call('openDataFolder', async (folder: unknown) => {
      const path = textOf(folder)
      // The path of a file is refused like a missing one, so only existing folders reach
      // `shell.open`.
      if (!path || !statOf(path)?.isDirectory()) throw new Error('المجلد غير موجود')
      await shell.open(path)
      return { success: true }
    }),
    call('restartApp', () => app.relaunch()),

    call('getNetworkConfig', () => ({
      config: network.load(),
      localIps: network.getLocalNetworkInterfaces(),
    })),
    call('saveNetworkConfig', (choice: NetworkChoice) => app.saveNetworkConfig(choice)),
    call('testServerConnection', (target: unknown) => network.testConnection(target)),
    call('getLocalIps', () => network.getLocalNetworkInterfaces()),

    call(
      'getAutostartStatus',
      async () => ({ success: true, openAtLogin: await shell.loginItem.isOn() }),
      ({ message }) => ({ success: false, openAtLogin: false, error: message }),
    ),
    call('setAutostartStatus', async (enabled: unknown) => {
      const { loginItem } = shell
      await (enabled ? loginItem.turnOn(['--hidden']) : loginItem.turnOff())
      // Reads the state back instead of returning `enabled`, so the page shows what is really set.
      return { success: true, openAtLogin: await loginItem.isOn() }
    }),
    call('getAppInfo', () => ({
      appName: 'VUVIDAZUR AZE',
      version: VERSION,
      platform: process.platform,
      serverUrl: app.serverUrl,
      deviceFingerprint: hardwareFingerprintService.getDeviceFingerprint().fingerprint,
      dbPath: localDatabase.dbPath,
      backupDir: backupService.backupDir,
    })),
    call('checkForUpdates', (currentVersion = VERSION) => ({
      hasUpdate: false,
      currentVersion,
      latestVersion: currentVersion,
      ...NO_UPDATES,
    })),
    call('applyUpdate', () => ({ success: false, ...NO_UPDATES })),
  ]
}

/**
 * Carries out a call from a page. An error is logged, and the page gets the member's answer to it, or else
 * the error itself.
 */
export async function answerPage(
  members: readonly Member[],
  name: string,
  args: readonly unknown[],
): Promise<unknown> {
  // Searches the list by exact name. A lookup in an object would also find inherited names such as
  // `constructor`. A member without an `answer` counts as unknown too, and this error is thrown
  // before the `try`, so it is neither logged nor converted.
  const { answer, answerToError } = members.find((member) => member.name === name) ?? {}
  if (!answer) throw new Error(`The desktop window knows no "${name}".`)
  try {
    // The `await` is needed: a promise returned without it would be rejected outside this `try`,
    // and the page would get the raw error without a log entry.
    return await answer(...(args as never[]))
  } catch (error) {
    console.error(`[QORVELIUM Desktop] ${name}:`, (error as Error).message)
    if (!answerToError) throw error
    return answerToError(error as Error)
  }
}
