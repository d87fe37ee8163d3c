import { UNREACHABLE_HOST } from '../../core/pairing.ts'
import { callApi, cancelButton, html, icon, modalHeader, openModal } from '../kit/index.ts'

interface NetworkInfo {
  localAddresses?: { interface: string; address: string; url: string }[]
  connectedWorkstations?: number
}

/** Shows the server's addresses for other workstations, and the number of connected ones. */
export async function openLanInfoModal(): Promise<void> {
  const answer = await callApi<NetworkInfo>('GET', 'system/network-info')
  const { localAddresses = [], connectedWorkstations } = answer.ok ? answer.data : {}
  void openModal(
    html`<div id="lanInfoModal">
      ${modalHeader('حالة الشبكة المحلية (LAN) وربط الأجهزة')}
      <div class="modal-body">
        <p class="lan-notice">${icon('check')}<span><strong>الربط الشبكي الفوري نشط:</strong> قاعدة البيانات المركزية موحدة ومحمية، وأي عملية يتم تسجيلها من أي جهاز تظهر فوراً لجميع الأجهزة الأخرى وفق الصلاحيات الممنوحة.</span></p>
        <p class="toolbar"><strong>الأجهزة المتصلة حالياً بالخادم:</strong>
          <span class="badge badge-info">${connectedWorkstations || 1} أجهزة نشطة</span></p>
        <div class="lan-addresses">
          <strong>عناوين الاتصال بهذا الخادم على الشبكة المحلية:</strong>
          ${localAddresses.map(({ interface: name, url }) => html`<p><bdi>${name}</bdi>: <strong class="code"><bdi>${url}</bdi></strong></p>`)}
          ${localAddresses.length === 0 && html`<p class="text-soft">${UNREACHABLE_HOST}</p>`}
        </div>
      </div>
      <footer class="modal-footer">${cancelButton('إغلاق')}</footer>
    </div>`,
    'modal-sm',
  )
}
