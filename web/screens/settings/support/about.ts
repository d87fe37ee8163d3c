/** The screen with the program's version, its data folder and the support contact. */
import { AUTHORITATIVE_CONTACT_DEFAULTS as DEFAULTS } from '../../../../core/contact.ts'
import {
  act,
  bridge,
  callApi,
  type Html,
  html,
  type IconName,
  icon,
  latest,
  loadingCard,
  render,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { currentView } from '../../../shell/router.ts'
import { leadsToScreen } from '../../../shell/routes.ts'
import { formatSupportPhone, mailLink, phoneLink, webLink } from './contact.ts'
import { openTechnicalSupportModal } from './modal.ts'
import type { Contact } from './report.ts'

declare module '../../../kit/bridge.ts' {
  interface DesktopBridge {
    getAppInfo?(): Promise<{ version?: string } | null>
  }
}

const VERSION = '1.0.0'
const DATA = '#/settings/database'

async function renderAboutAndUpdates(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  if (!view.querySelector('.screen')) render(view, loadingCard('جاري تحميل بيانات النظام والدعم الفني...'))
  const [version, dataPath, contact] = await Promise.all([
    installedVersion(),
    dataFolder(),
    dataOf<Contact>('tenant/contact-settings'),
  ])
  if (!isLatest()) return
  render(view, html`<div class="screen">${identityCard(version, dataPath)}${supportCard(contact)}</div>`)
}

const isDesktop = (): boolean => bridge()?.isDesktop === true

async function installedVersion(): Promise<string> {
  if (!isDesktop()) return VERSION
  const info = await bridge()
    ?.getAppInfo?.()
    .catch(() => null)
  return info?.version || VERSION
}

/** Undefined for users who do not manage the data: they may not see its location. */
async function dataFolder(): Promise<string | undefined> {
  if (!leadsToScreen(DATA)) return undefined
  return (await dataOf<{ dataPath?: string }>('storage/config?integrity=later')).dataPath
}

/** Returns an empty object if the request fails. The screen works without the data. */
async function dataOf<T extends object>(path: string): Promise<Partial<T>> {
  const answer = await callApi<T>('GET', path)
  return (answer.ok && answer.data) || {}
}

const identityCard = (version: string, dataPath: string | undefined): Html => html`<section class="card">
  <header class="card-header about-identity">
    <img src="/assets/mark.svg" alt="VUVIDAZUR AZE" width="48" height="48">
    <div class="card-title"><h2>VUVIDAZUR AZE <span class="badge badge-info">الإصدار ${version}</span></h2>
      <p class="cell-note">النظام المتكامل لإدارة موارد المؤسسات — محاسبة عامة، مخازن، مبيعات، مشتريات، تصنيع، وموارد بشرية</p></div>
    <button type="button" class="btn" ${act('click', redraw)}>${icon('refresh')}إعادة الفحص</button>
  </header>
  <div class="card-body about-tiles">
    ${tile('computer', 'هندسة التشغيل', html`${isDesktop() ? 'تطبيق سطح المكتب (Windows Native)' : 'المنصة السحابية الموحدة'}`, html`بيانات محلية مستقلة`)}
    ${tile('database', 'محرك قاعدة البيانات', html`<bdi>SQLite 3 (WAL mode)</bdi>`)}
    ${tile(
      'folder',
      'مجلد تخزين البيانات',
      html`<span class="about-path" dir="ltr" title="${dataPath}">${dataPath || '-'}</span>`,
      dataPath !== undefined && html`<a href="${DATA}">إدارة قاعدة البيانات والنسخ الاحتياطي ←</a>`,
    )}
  </div></section>`

function supportCard(contact: Contact): Html {
  const { supportPhone, supportEmail, supportHours, website } = { ...DEFAULTS, ...contact }
  const whatsApp = `https://wa.me/${DEFAULTS.supportPhone.replace(/\D/g, '')}`
  return html`<section class="card">
    <header class="card-header">${icon('phone')}<div class="card-title"><h2>قنوات الدعم الفني والتواصل المعتمدة</h2>
      <p class="cell-note">فريق دعم VUVIDAZUR AZE متاح لخدمتكم والإجابة عن الاستفسارات</p></div>
      <span class="badge badge-success">● خدمة نشطة 24/7</span></header>
    <div class="card-body about-tiles">
      ${tile('company', 'اسم الشركة الرسمي', html`${DEFAULTS.companyName}`, html`حلول برمجية ومحاسبية متكاملة`)}
      ${tile('place', 'المقر والموقع الجغرافي', html`${DEFAULTS.location}`, html`${DEFAULTS.locationAr}`)}
      ${tile('phone', 'الهاتف المباشر والدعم', phoneLink(supportPhone), html`<a href="tel:${formatSupportPhone(supportPhone)}">اتصال مباشر</a> • <a href="${whatsApp}" target="_blank" rel="noopener">واتساب</a>`)}
      ${tile('mail', 'البريد الإلكتروني المعتمد', mailLink(supportEmail), html`استفسارات ودعم فني`)}
    </div>
    <footer class="about-footer"><p>مواعيد العمل: <b>${supportHours}</b> • الموقع الرسمي: ${webLink(website)}</p>
      <button type="button" class="btn btn-primary" ${act('click', openTechnicalSupportModal)}>${icon('view')}عرض تفاصيل التشخيص ونسخ تقرير الدعم</button></footer>
  </section>`
}

const tile = (iconName: IconName, title: string, text: Html, note?: Html | false): Html =>
  html`<div class="about-tile">${icon(iconName)}<div><h3>${title}</h3><p class="strong">${text}</p>${note && html`<p class="cell-note">${note}</p>`}</div></div>`

const redraw = () => renderAboutAndUpdates(currentView() as HTMLElement)

export const members = addMembers({ renderAboutAndUpdates })
