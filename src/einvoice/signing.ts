import { execFile } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { Refusal } from '../http/refusal.ts'
import type { EtaDocument } from './document.ts'
import type { EtaSettings } from './settings.ts'
import { SIGNING_SCRIPT } from './signingScript.ts'

const SIGNING_TIMEOUT_MS = 20_000

/** Returns the document with its signature. Version 0.9 is sent unsigned. */
export async function signDocument(
  document: EtaDocument,
  canonical: string,
  { environment, signing_mode, certificate_serial }: EtaSettings,
): Promise<EtaDocument> {
  if (document.documentTypeVersion === '0.9') return { ...document }
  if (environment === 'prod' && signing_mode === 'mock_test')
    throw new Refusal(
      'لا يمكن استخدام وضع المحاكاة التجريبية في بيئة الإنتاج (Production). يرجى اختيار التوقيع الإلكتروني الرسمي (Software eSeal أو USB Token).',
    )
  const value = await signCanonicalWithWindowsStore(canonical, certificate_serial)
  return { ...document, signatures: [{ signatureType: 'I', value }] }
}

function signCanonicalWithWindowsStore(canonicalStr: string, certificateSerial = ''): Promise<string> {
  if (process.platform !== 'win32')
    throw new Refusal(
      'التوقيع الإلكتروني الرسمي (v1.0 CAdES-BES) يتطلب بيئة ويندوز مع شهادة الختم الإلكتروني أو وحدة USB Token، أو يمكنك استخدام وضع المحاكاة التجريبية (v0.9) في بيئة الاختبار Sandbox.',
    )
  return signWith(runPowerShell, canonicalStr, certificateSerial)
}

export type ScriptRunner = (script: string, variables: Record<string, string>) => Promise<string>

/** The window stays visible, because the dialog for the token's PIN would be hidden with it. */
async function runPowerShell(script: string, variables: Record<string, string>): Promise<string> {
  const options = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-File', script]
  const signing = promisify(execFile)('powershell.exe', options, {
    env: { ...process.env, ...variables },
    timeout: SIGNING_TIMEOUT_MS,
  })
  // PowerShell waits for the end of its input.
  signing.child.stdin?.end()
  return (await signing).stdout
}

/** Signs a text in a separate process, because Windows may ask for the token's PIN meanwhile. */
export async function signWith(run: ScriptRunner, text: string, certificateSerial: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'qorvelium_eta_sign_'))
  const data = join(folder, 'canonical.bin')
  const script = join(folder, 'sign.ps1')
  try {
    await writeFile(data, text)
    await writeFile(script, SIGNING_SCRIPT)
    const signature = await run(script, {
      ETA_DATA_PATH: data,
      ETA_CERT_SERIAL: certificateSerial.replace(/[^\da-f]/gi, '').toUpperCase(),
    })
    if (!signature.trim()) throw new Error('لم يُرجِع نظام التوقيع شهادة CMS صالحة.')
    return signature.trim()
  } catch (error) {
    throw new Refusal(explain(error as SigningFailure))
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}

type SigningFailure = Error & { stderr?: string; killed?: boolean }

function explain({ stderr, killed, message }: SigningFailure): string {
  const reason = stderr?.trim() || (killed ? 'انتهت مهلة التوقيع.' : message)
  if (reason.includes('NO_VALID_SIGNING_CERT'))
    return 'لم يتم العثور على شهادة ختم إلكتروني (eSeal / USB Token) فعالة بمفتاح خاص على هذا الجهاز. قم بتوصيل وحدة التوكن أو تثبيت الشهادة وإدخال رقمها التسلسلي، أو استخدم وضع الاختبار (v0.9) على بيئة Pre-Prod Sandbox.'
  return `تعذر إنشاء التوقيع الرقمي (v1.0 CAdES-BES): ${reason.split('\n', 1)[0]?.trim()}`
}
