/** The server that a computer works with: its own, or that of another host in the network. */
import { readServerAddress, type ServerAddress } from '../../../core/pairing.ts'
import {
  type Answer,
  accepted,
  bridge,
  callApi,
  type HostTest,
  type NetworkConfig,
  refused,
  showToast,
  submitWithButton,
} from '../../kit/index.ts'
import { bindClicks, byId } from './forms.ts'

/** Time to read the message before the program restarts. */
const RESTART_DELAY_MS = 1500

export const OWN_SERVER: NetworkConfig = {
  mode: 'server',
  serverHost: 'localhost',
  serverPort: 3000,
  serverUrl: 'http://localhost:3000',
}

/**
 * The settings for the computer's own server. They keep the address of the previous host, to which the user
 * may return.
 */
export const ownServerConfig = ({ serverHost, serverPort }: NetworkConfig): NetworkConfig => ({
  ...OWN_SERVER,
  serverHost: serverHost || OWN_SERVER.serverHost,
  serverPort,
})

/** Completes the stored settings with defaults. Those of an earlier version may lack the address. */
export function completeNetworkConfig(known: Partial<NetworkConfig> | undefined): NetworkConfig {
  const { mode = 'server', serverHost, serverPort, serverUrl } = known ?? OWN_SERVER
  const port = serverPort || OWN_SERVER.serverPort
  return {
    mode,
    serverHost: serverHost || '',
    serverPort: port,
    serverUrl: serverUrl || `http://${serverHost || OWN_SERVER.serverHost}:${port}`,
  }
}

/** Saves the settings and restarts the program with them. If they cannot be saved, nothing changes. */
export async function saveAndRestart(server: NetworkConfig | ServerAddress): Promise<Answer<null>> {
  const config = 'mode' in server ? server : clientOf(server)
  // A host that cannot be reached is accepted, because it may only be switched off.
  if (config.mode === 'client' && bridge()?.isDesktop && hasNoCompany(await testHost(config.serverUrl)))
    return refused(NO_COMPANY)
  const answer = await bridge()?.saveNetworkConfig?.(config)
  if (!answer?.success) {
    const reason = answer ? answer.error : 'لا يمكن تغييرها إلا من تطبيق سطح المكتب على هذا الجهاز.'
    return refused(`حدث خطأ أثناء حفظ الإعدادات: ${reason}`)
  }
  showToast('تم حفظ إعدادات الشبكة بنجاح! سيتم تطبيق الإعدادات وإعادة التحميل.', 'success')
  await new Promise((resolve) => setTimeout(resolve, RESTART_DELAY_MS))
  const restart = bridge()?.restartApp
  if (restart) restart()
  else location.reload()
  return accepted(null)
}

const clientOf = ({ host, port, url }: ServerAddress): NetworkConfig => ({
  mode: 'client',
  serverHost: host,
  serverPort: port,
  serverUrl: url,
})

/**
 * Tests another computer as a host. Browsers let a page call only its own server, which then runs the test.
 */
export async function testHost(url: string): Promise<HostTest> {
  const test = bridge()?.testServerConnection
  if (test) return test(url)
  const answer = await callApi<{ hostData?: Pick<HostTest, 'company' | 'isConfigured'> }>(
    'POST',
    'lan/test-connection',
    {
      targetUrl: url,
    },
  )
  return answer.ok ? { ...answer.data.hostData, success: true } : { ...answer, success: false }
}

/** The program runs on every workstation, so an answer does not prove that the company's data is there. */
const hasNoCompany = ({ success, isConfigured }: HostTest): boolean => success && isConfigured === false

const NO_COMPANY =
  'يعمل البرنامج على ذلك الجهاز، لكن لا توجد فيه أي منشأة. تأكد من أنه عنوان الجهاز الذي يحفظ بيانات شركتك.'

function describe(host: HostTest): string {
  const { success, company, message } = host
  if (!success) return `✗ ${message || 'تعذر الاتصال بالخادم. يرجى التحقق من العنوان والشبكة.'}`
  if (hasNoCompany(host)) return `✗ ${NO_COMPANY}`
  if (!company?.name) return `✓ ${message || 'تم الاتصال بالخادم الرئيسي بنجاح!'}`
  const currency = company.currency || 'الافتراضية'
  return `✓ تم التحقق بنجاح من الخادم: منشأة "${company.name}" (العملة: ${currency}).`
}

/** The ids of the elements in which a host is entered and tested. */
export interface HostField {
  address: string
  port?: string
  testButton: string
  result: string
}

/**
 * Connects the fields for a host with the button that tests it. `read` returns the address as it was tested,
 * so that the same one is saved.
 */
export function bindHostField({ address, port, testButton, result }: HostField) {
  const textIn = (id: string) => byId<HTMLInputElement>(id).value.trim()
  const showResult = (text: string, kind: 'busy' | 'success' | 'error' = 'busy') => {
    const line = byId(result)
    line.textContent = text
    line.dataset.kind = kind
    line.hidden = !text
  }
  const read = (): ServerAddress | undefined => {
    const named = textIn(address)
    const host = readServerAddress(named, Number(port && textIn(port)) || undefined)
    if (!named) showResult('يرجى إدخال عنوان الخادم الرئيسي أو رمز الاقتران أولاً.', 'error')
    else if (!host) showResult('صيغة عنوان الخادم غير صحيحة. مثال: 192.168.1.100:3000', 'error')
    return host
  }
  const test = async () => {
    const host = read()
    if (!host) return
    showResult('جارٍ التحقق من هوية الخادم والمنشأة عبر الشبكة...')
    const answer = await submitWithButton(byId(testButton), 'جارٍ الفحص...', () => testHost(host.url))
    if (answer) showResult(describe(answer), answer.success && !hasNoCompany(answer) ? 'success' : 'error')
  }
  bindClicks({ [testButton]: test })
  return { read, clear: () => showResult('') }
}
