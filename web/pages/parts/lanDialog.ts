/** The dialog in which a workstation becomes the host of its company, or joins one on the network. */
import { readServerAddress, type ServerAddress } from '../../../core/pairing.ts'
import {
  bridge,
  callApi,
  html,
  type LanAddress,
  type NetworkConfig,
  render,
  showToast,
  withBusy,
} from '../../kit/index.ts'
import { bindClicks, byId } from './forms.ts'
import { OWN_SERVER, serverAt, testHost, useServer } from './workstation.ts'

const FIREWALL_RULE =
  'netsh advfirewall firewall add rule name="VUVIDAZUR AZE LAN Service" dir=in action=allow protocol=TCP localport=3000 profile=private,domain'
const FIREWALL_HINT_MS = 9000

interface LanStatus {
  localAddresses?: LanAddress[]
  pairingToken?: string
  backupStatus?: { warning?: string | null } | null
}

const dialog = byId<HTMLDialogElement>('lanModalBackdrop')
const hostRole = byId<HTMLInputElement>('radioRoleServer')
const clientRole = byId<HTMLInputElement>('radioRoleClient')
const hostAddress = byId<HTMLInputElement>('lanServerUrlInput')
const pairingCode = byId<HTMLInputElement>('lanPairingCodeDisplay')
const autostart = byId<HTMLInputElement>('chkLanAutostart')

let currentLanConfig: NetworkConfig = OWN_SERVER

export function startLanDialog(): void {
  bindClicks({
    btnLanConfig: () => toggleLanModal(true),
    btnCloseLan: () => toggleLanModal(false),
    btnCancelLan: () => toggleLanModal(false),
    btnTestLanConn: testLanConnection,
    btnCopyPairingCode: copyPairingCode,
    btnCopyFirewallRule: copyFirewallRule,
    btnSaveLanConfig: saveLanConfiguration,
  })
  for (const role of [hostRole, clientRole]) role.addEventListener('change', handleLanModeChange)
  void loadLanConfig()
}

function toggleLanModal(show: boolean): void {
  if (show) {
    dialog.showModal()
    void loadLanConfig()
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
    currentLanConfig = known?.config ?? currentLanConfig
    if (startup) autostart.checked = startup.openAtLogin
    showRole()
    showHost(status.ok ? status.data : {}, known?.localIps)
  } catch (error) {
    console.warn('LAN config load warning:', error)
  }
}

function showRole(): void {
  const { mode, serverUrl, serverHost } = currentLanConfig
  const isClient = mode === 'client'
  clientRole.checked = isClient
  hostRole.checked = !isClient
  hostAddress.value = serverUrl.replace(/^https?:\/\//i, '')
  byId('lanConfigBtnLabel').textContent = isClient
    ? `محطة عمل LAN (متصل بـ: ${serverHost || 'الخادم'})`
    : 'إعدادات الشبكة المحلية (LAN) وربط الأجهزة'
  handleLanModeChange()
}

/** What other workstations need in order to find this one, and whether its backups are in order. */
function showHost(
  { localAddresses = [], pairingToken, backupStatus }: LanStatus,
  own: LanAddress[] = [],
): void {
  const known = own.length > 0 ? own : localAddresses
  const names = known.length > 0 ? known.map(({ address }) => address) : ['localhost']
  render(byId('lanServerIpsList'), html`${names.map((name) => html`<li>http://${name}:3000</li>`)}`)
  if (pairingToken) pairingCode.value = pairingToken
  const warning = byId('lanBackupWarningBox')
  warning.textContent = backupStatus?.warning ?? ''
  warning.hidden = !backupStatus?.warning
}

function handleLanModeChange(): void {
  byId('lanClientConfigSection').hidden = !clientRole.checked
  byId('lanServerInfoSection').hidden = clientRole.checked
  showResult('')
}

function showResult(text: string, kind: 'busy' | 'success' | 'error' = 'busy'): void {
  const line = byId('lanConnTestResult')
  line.textContent = text
  line.dataset.kind = kind
  line.hidden = !text
}

/** The host that is meant, for the test and for keeping it alike. */
function typedHost(whenEmpty: string): ServerAddress | undefined {
  const host = readServerAddress(hostAddress.value)
  const isEmpty = !hostAddress.value.trim()
  if (!host)
    showResult(isEmpty ? whenEmpty : 'صيغة عنوان الخادم غير صحيحة. مثال: 192.168.1.100:3000', 'error')
  return host
}

async function testLanConnection(): Promise<void> {
  const host = typedHost('يرجى إدخال عنوان الخادم الرئيسي أو رمز الاقتران أولاً.')
  if (!host) return
  showResult('جارٍ التحقق من هوية الخادم والمنشأة عبر الشبكة...')
  const test = await withBusy(byId('btnTestLanConn'), 'جارٍ الفحص...', () => testHost(host))
  if (!test) return
  const { success, company, message } = test
  if (!success) showResult(`✗ ${message || 'تعذر الاتصال بالخادم. يرجى التحقق من العنوان والشبكة.'}`, 'error')
  else if (!company?.name) showResult(message || 'تم الاتصال بالخادم الرئيسي بنجاح!', 'success')
  else {
    const currency = company.currency || 'الافتراضية'
    showResult(`✓ تم التحقق بنجاح من الخادم: منشأة "${company.name}" (العملة: ${currency}).`, 'success')
  }
}

async function saveLanConfiguration(): Promise<void> {
  const host = clientRole.checked && typedHost('يرجى إدخال عنوان الخادم الرئيسي لمحطة العمل.')
  if (host === undefined) return
  await withBusy(byId('btnSaveLanConfig'), 'جارٍ الحفظ...', async () => {
    if (!host) await toggleAutostart(autostart.checked)
    await useServer(host ? serverAt(host) : OWN_SERVER)
  })
}

async function toggleAutostart(enabled: boolean): Promise<void> {
  try {
    await bridge()?.setAutostartStatus?.(enabled)
  } catch (error) {
    console.warn('Could not update autostart setting:', error)
  }
}

/** The clipboard is closed to pages that came over the network without encryption; the older way still works there. */
async function copyPairingCode(): Promise<void> {
  if (!pairingCode.value) return
  try {
    await navigator.clipboard.writeText(pairingCode.value)
    showToast('تم نسخ رمز الاقتران السريع إلى الحافظة!', 'success')
  } catch {
    pairingCode.select()
    document.execCommand('copy')
    showToast('تم نسخ رمز الاقتران السريع!', 'success')
  }
}

async function copyFirewallRule(): Promise<void> {
  try {
    await navigator.clipboard.writeText(FIREWALL_RULE)
    showToast(
      'تم نسخ أمر جدار الحماية (Firewall) بنجاح!\nافتح PowerShell أو موجه الأوامر (CMD) كمسؤول والصق الأمر.',
      'success',
      FIREWALL_HINT_MS,
    )
  } catch {
    prompt('انسخ أمر جدار الحماية التالي ونفذه كمسؤول:', FIREWALL_RULE)
  }
}
