/** The dialog in which a computer becomes the host of its company, or a workstation of another host. */
import { UNREACHABLE_HOST } from '../../../core/pairing.ts'
import {
  bridge,
  callApi,
  confirmDialog,
  copyText,
  html,
  type LanAddress,
  type NetworkConfig,
  render,
  showToast,
  submitWithButton,
} from '../../kit/index.ts'
import { bindClicks, byId } from './forms.ts'
import {
  bindHostField,
  completeNetworkConfig,
  OWN_SERVER,
  ownServerConfig,
  saveAndRestart,
} from './workstation.ts'

const firewallRule = (): string =>
  `netsh advfirewall firewall add rule name="VUVIDAZUR AZE LAN Service" dir=in action=allow protocol=TCP localport=${port} profile=private,domain`
const FIREWALL_HINT_MS = 9000

interface LanStatus {
  port?: number
  company?: { name: string } | null
  localAddresses?: LanAddress[]
  pairingToken?: string
  backupStatus?: { warning?: string | null } | null
}

const dialog = byId<HTMLDialogElement>('lanModalBackdrop')
const hostRole = byId<HTMLInputElement>('radioRoleServer')
const clientRole = byId<HTMLInputElement>('radioRoleClient')
const address = byId<HTMLInputElement>('lanServerUrlInput')
const pairingCode = byId<HTMLInputElement>('lanPairingCodeDisplay')
const autostart = byId<HTMLInputElement>('chkLanAutostart')

const hostField = bindHostField({
  address: 'lanServerUrlInput',
  testButton: 'btnTestLanConn',
  result: 'lanConnTestResult',
})

/** The fields that the user has changed. Settings that are still being loaded must not overwrite them. */
const edited = new Set<EventTarget | null>()
let loading: Promise<void>

/** The stored network settings of this computer. */
let network = OWN_SERVER
let port = OWN_SERVER.serverPort
let company: LanStatus['company']

export function startLanDialog(): void {
  bindClicks({
    btnLanConfig: () => toggleLanModal(true),
    btnCloseLan: () => toggleLanModal(false),
    btnCancelLan: () => toggleLanModal(false),
    btnCopyPairingCode: copyPairingCode,
    btnCopyFirewallRule: copyFirewallRule,
    btnSaveLanConfig: saveLanConfiguration,
  })
  for (const role of [hostRole, clientRole]) role.addEventListener('change', handleLanModeChange)
  // A click on the role that is already selected is a choice too.
  for (const eventType of ['input', 'click'])
    dialog.addEventListener(eventType, ({ target }) => void edited.add(target))
  loading = loadLanConfig()
}

function toggleLanModal(show: boolean): void {
  if (show) {
    edited.clear()
    dialog.showModal()
    loading = loadLanConfig()
  } else dialog.close()
}

async function loadLanConfig(): Promise<void> {
  try {
    const desktop = bridge()
    const [known, status, startup] = await Promise.all([
      desktop?.getNetworkConfig?.(),
      callApi<LanStatus>('GET', 'lan/status'),
      desktop?.getAutostartStatus?.().catch(() => undefined),
    ])
    network = completeNetworkConfig(known?.config)
    if (![hostRole, clientRole, address].some((field) => edited.has(field))) showRole(network)
    if (!edited.has(autostart)) autostart.checked = startup?.openAtLogin ?? autostart.checked
    // A workstation's status comes from its host.
    showHost(status.ok && network.mode !== 'client' ? status.data : {}, known?.localIps)
  } catch (error) {
    console.warn('LAN config load warning:', error)
  }
}

function showRole({ mode, serverUrl, serverHost, serverPort }: NetworkConfig): void {
  const isClient = mode === 'client'
  clientRole.checked = isClient
  hostRole.checked = !isClient
  const earlier = serverHost === OWN_SERVER.serverHost ? '' : `${serverHost}:${serverPort}`
  address.value = isClient ? serverUrl.replace(/^https?:\/\//i, '') : earlier
  byId('lanConfigBtnLabel').textContent = isClient
    ? `محطة عمل LAN (متصل بـ: ${serverHost || 'الخادم'})`
    : 'إعدادات الشبكة المحلية (LAN) وربط الأجهزة'
  handleLanModeChange()
}

/** Shows what other workstations need to find this host, and a warning if it has no recent backup. */
function showHost(
  { localAddresses, pairingToken, backupStatus, ...host }: LanStatus,
  own: LanAddress[] = [],
): void {
  port = host.port ?? port
  company = host.company
  const known = localAddresses ?? own
  const isReachable = known.length > 0
  const lines = isReachable
    ? known.map(({ address }) => html`<li>http://${address}:${port}</li>`)
    : html`<li dir="rtl">${UNREACHABLE_HOST}</li>`
  render(byId('lanServerIpsList'), html`${lines}`)
  pairingCode.value = (isReachable && pairingToken) || ''
  byId('lanServerIpsHint').hidden = !isReachable
  byId('lanPairingField').hidden = !pairingCode.value
  const warning = byId('lanBackupWarningBox')
  warning.textContent = backupStatus?.warning ?? ''
  warning.hidden = !backupStatus?.warning
}

function handleLanModeChange(): void {
  byId('lanClientConfigSection').hidden = !clientRole.checked
  byId('lanServerInfoSection').hidden = clientRole.checked
  hostField.clear()
}

async function saveLanConfiguration(): Promise<void> {
  const button = byId<HTMLButtonElement>('btnSaveLanConfig')
  // The next steps depend on the stored settings.
  await submitWithButton(button, 'جارٍ الحفظ...', () => loading)
  const server = clientRole.checked ? hostField.read() : ownServerConfig(network)
  if (!server) return
  if (clientRole.checked && network.mode === 'server' && company && bridge()?.isDesktop) {
    // The dialog would cover the question.
    dialog.close()
    const answer = await confirmDialog({
      title: 'هذا الجهاز هو الخادم الرئيسي',
      text: `يحفظ هذا الجهاز بيانات منشأة "${company.name}"، وتتصل به أجهزة زملائك. إن أصبح محطة عمل فرعية فلن يستطيع أحد العمل عليها حتى يعود خادماً رئيسياً.`,
      submit: { label: 'تحويل إلى محطة عمل', busy: 'جارٍ الحفظ...' },
      onSubmit: () => saveAndRestart(server),
    })
    if (!answer) dialog.showModal()
    return
  }
  const answer = await submitWithButton(button, 'جارٍ الحفظ...', async () => {
    if (hostRole.checked) await toggleAutostart(autostart.checked)
    return saveAndRestart(server)
  })
  if (answer?.ok === false) showToast(answer.message, 'error')
}

async function toggleAutostart(enabled: boolean): Promise<void> {
  try {
    await bridge()?.setAutostartStatus?.(enabled)
  } catch (error) {
    console.warn('Could not update autostart setting:', error)
  }
}

async function copyPairingCode(): Promise<void> {
  if (await copyText(pairingCode.value)) showToast('تم نسخ رمز الاقتران السريع إلى الحافظة!', 'success')
  else pairingCode.select()
}

async function copyFirewallRule(): Promise<void> {
  if (await copyText(firewallRule()))
    showToast(
      'تم نسخ أمر جدار الحماية (Firewall) بنجاح!\nافتح PowerShell أو موجه الأوامر (CMD) كمسؤول والصق الأمر.',
      'success',
      FIREWALL_HINT_MS,
    )
  else prompt('انسخ أمر جدار الحماية التالي ونفذه كمسؤول:', firewallRule())
}
