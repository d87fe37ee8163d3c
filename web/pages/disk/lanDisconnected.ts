/**
 * Shown by a workstation that cannot reach its host. The user can try again, choose another host, or use a
 * server on this computer.
 */
import { bridge, confirmDialog, type NetworkConfig, submitWithButton } from '../../kit/index.ts'
import { hideAlert, showAlert } from '../parts/alert.ts'
import { bindClicks, byId } from '../parts/forms.ts'
import {
  bindHostField,
  completeNetworkConfig,
  OWN_SERVER,
  ownServerConfig,
  saveAndRestart,
  testHost,
} from '../parts/workstation.ts'

/** Without a pause, a quick failure would look like the previous one. */
const RETRY_PAUSE_MS = 1000

const hostField = bindHostField({
  address: 'txtHost',
  port: 'txtPort',
  testButton: 'btnTest',
  result: 'testResult',
})

let currentConfig: NetworkConfig = { ...OWN_SERVER, mode: 'client' }

async function init(): Promise<void> {
  const known = await bridge()
    ?.getNetworkConfig?.()
    .catch(() => undefined)
  currentConfig = completeNetworkConfig(known?.config ?? currentConfig)
  const { serverUrl, serverHost, serverPort } = currentConfig
  byId('lblServerUrl').textContent = serverUrl
  byId<HTMLInputElement>('txtHost').value = serverHost
  byId<HTMLInputElement>('txtPort').value = String(serverPort)
}

async function retryConnection(): Promise<void> {
  hideAlert()
  await submitWithButton(byId('btnRetry'), 'جاري فحص الاتصال...', async () => {
    const { serverUrl } = currentConfig
    const { success } = await testHost(serverUrl)
    if (success) return location.assign(`${serverUrl}/desktop-login`)
    await new Promise((resolve) => setTimeout(resolve, RETRY_PAUSE_MS))
    showAlert(
      'تعذر الاتصال بالخادم. يرجى التأكد من تشغيل الجهاز الرئيسي وسماح جدار الحماية (Firewall) بالاتصال.',
    )
  })
}

function toggleConfigForm(): void {
  const form = byId('configForm')
  form.hidden = !form.hidden
  byId('btnConfig').ariaExpanded = String(!form.hidden)
}

async function saveAndConnect(): Promise<void> {
  const host = hostField.read()
  if (!host) return
  const answer = await submitWithButton(byId('btnSave'), 'جارٍ الحفظ...', () => saveAndRestart(host))
  if (answer?.ok === false) showAlert(answer.message)
}

async function switchToStandalone(): Promise<void> {
  await confirmDialog({
    title: 'التبديل إلى الوضع المحلي المستقل',
    text: 'هل أنت متأكد من رغبتك في تحويل هذا الجهاز إلى خادم مستقل؟ سيتم تشغيل قاعدة بيانات محلية مستقلة. إن كانت على هذا الجهاز بيانات منشأة من قبل، فستعود كما كانت.',
    submit: { label: 'تحويل الجهاز', busy: 'جارٍ الحفظ...' },
    onSubmit: () => saveAndRestart(ownServerConfig(currentConfig)),
  })
}

bindClicks({
  btnRetry: retryConnection,
  btnConfig: toggleConfigForm,
  btnSave: saveAndConnect,
  btnStandalone: switchToStandalone,
})
void init()
