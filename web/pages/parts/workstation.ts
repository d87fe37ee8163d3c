/** Whose server a workstation works with: its own, or that of another one on the network. */
import type { ServerAddress } from '../../../core/pairing.ts'
import { bridge, callApi, type HostTest, type NetworkConfig, showToast } from '../../kit/index.ts'

/** Long enough to read why the window is about to close. */
const RESTART_DELAY_MS = 1500

export const OWN_SERVER: NetworkConfig = {
  mode: 'server',
  serverHost: 'localhost',
  serverPort: 3000,
  serverUrl: 'http://localhost:3000',
}

export const serverAt = ({ host, port, url }: ServerAddress): NetworkConfig => ({
  mode: 'client',
  serverHost: host,
  serverPort: port,
  serverUrl: url,
})

/** Asks another workstation who it is. A browser lets pages call their own server only, which then asks for them. */
export async function testHost({ url }: ServerAddress): Promise<HostTest> {
  const test = bridge()?.testServerConnection
  if (test) return test(url)
  const answer = await callApi<{ hostData?: Pick<HostTest, 'company'> }>('POST', 'lan/test-connection', {
    targetUrl: url,
  })
  return answer.ok
    ? { success: true, company: answer.data.hostData?.company }
    : { success: false, message: answer.message }
}

/** Keeps the choice and starts the program anew with it. When it cannot be kept, everything stays as it is. */
export async function useServer(config: NetworkConfig): Promise<void> {
  const answer = await bridge()?.saveNetworkConfig?.(config)
  if (!answer?.success) {
    const reason = answer ? answer.error : 'لا يمكن تغييرها إلا من تطبيق سطح المكتب على هذا الجهاز.'
    showToast(`حدث خطأ أثناء حفظ الإعدادات: ${reason}`, 'error')
    return
  }
  showToast('تم حفظ إعدادات الشبكة بنجاح! سيتم تطبيق الإعدادات وإعادة التحميل.', 'success')
  await new Promise((resolve) => setTimeout(resolve, RESTART_DELAY_MS))
  const restart = bridge()?.restartApp
  if (restart) restart()
  else location.reload()
}
