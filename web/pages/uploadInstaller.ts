/** The page at /upload-installer, where the vendor replaces the installers of the public site. */
import { html } from '../kit/index.ts'
import { hideAlert, showAlert } from './parts/alert.ts'
import { bindClicks, bindForm, byId } from './parts/forms.ts'

/** Small enough for the limits of proxies on the way. */
const CHUNK_BYTES = 1_048_576
const MAX_ATTEMPTS = 4
const RETRY_DELAY_MS = 1500

const fileInput = byId<HTMLInputElement>('fileInput')
const dropzone = byId('dropzone')
const target = byId<HTMLSelectElement>('targetFileName')
const uploadButton = byId<HTMLButtonElement>('uploadBtn')

let selectedFile: File | null = null

interface Upload {
  file: File
  /** The name of the file on the site. */
  name: string
  secret: string
  /** Keeps the chunks apart from those of another upload under the same name. */
  id: string
  total: number
}

const isUploading = (): boolean => uploadButton.ariaBusy === 'true'
const megabytes = (bytes: number, decimals: number): string => (bytes / 1_048_576).toFixed(decimals)

function handleFileSelected(file: File | undefined): void {
  if (!file || isUploading()) return
  resetFile()
  if (file.size === 0) {
    showAlert('الملف المختار فارغ. اختر ملف التثبيت كاملًا.')
    return
  }
  selectedFile = file
  byId('fileName').textContent = file.name
  byId('fileSize').textContent = `${megabytes(file.size, 2)} ميجابايت`
  byId('chosenFile').hidden = false
  uploadButton.disabled = false
  const suffix = /\.(exe|zip)$/.exec(file.name)?.[0]
  target.value =
    [...target.options].find(({ value }) => suffix && value.endsWith(suffix))?.value ?? target.value
}

function resetFile(): void {
  if (isUploading()) return
  selectedFile = null
  fileInput.value = ''
  uploadButton.disabled = true
  for (const id of ['chosenFile', 'progressBox']) byId(id).hidden = true
  hideAlert()
}

async function startChunkedUpload({ uploadSecret: secret }: { uploadSecret: string }): Promise<void> {
  const file = selectedFile as File
  const name = target.value
  const id = crypto.getRandomValues(new Uint32Array(4)).join('-')
  const fault = await sendChunks({ file, name, secret, id, total: Math.ceil(file.size / CHUNK_BYTES) })
  if (fault) return showAlert(fault)
  showAlert(
    html`<strong>تم رفع واستبدال الملف بالكامل بنجاح 100%!</strong>
      <p>تم تحديث <strong><bdi>${name}</bdi></strong> بحجم <bdi>${megabytes(file.size, 2)} MB</bdi>.</p>
      <p>أصبح متاحاً للتحميل الفوري على الموقع:
        <a href="/downloads/${encodeURIComponent(name)}" target="_blank">تحميل وتجربة الرابط المحدث الآن</a></p>`,
    'success',
  )
}

/** Sends the chunks one after the other. Returns the error after four failures without progress. */
async function sendChunks(upload: Upload): Promise<string | undefined> {
  const { file, name, total } = upload
  console.log(`Starting chunked upload: file=${name}, size=${file.size}, chunks=${total}`)
  showProgress(upload, 0)
  let sent = 0
  let furthest = 0
  let failures = 0
  while (sent < total) {
    const fault = await sendChunk(upload, sent)
    if (!fault) {
      sent++
      if (sent > furthest) {
        furthest = sent
        failures = 0
      }
      showProgress(upload, sent)
      continue
    }
    failures++
    console.warn(`Chunk ${sent + 1}/${total} attempt ${failures} failed:`, fault.message)
    if (failures === MAX_ATTEMPTS || fault.status === 403)
      return `فشل رفع الجزء (${sent + 1} من ${total}): ${fault.message}. يرجى الضغط على زر الرفع لإعادة المحاولة.`
    // A server that lacks the previous chunk has lost all of them.
    if (fault.status === 409) sent = 0
    await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS))
  }
  return undefined
}

async function sendChunk(
  { file, name, secret, id, total }: Upload,
  index: number,
): Promise<{ status: number; message: string } | undefined> {
  const place = new URLSearchParams({
    name,
    uploadId: id,
    chunkIndex: String(index),
    totalChunks: String(total),
  })
  try {
    const { ok, status } = await fetch(`/api/admin/upload-chunk?${place}`, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/octet-stream',
        'X-Upload-Secret': secret,
        'X-Chunk-Index': String(index),
        'X-Total-Chunks': String(total),
      },
      body: file.slice(index * CHUNK_BYTES, (index + 1) * CHUNK_BYTES),
    })
    return ok ? undefined : { status, message: `Server returned HTTP ${status}` }
  } catch (error) {
    return { status: 0, message: (error as Error).message }
  }
}

function showProgress({ file: { size }, total }: Upload, sent: number): void {
  const bytes = Math.min(sent * CHUNK_BYTES, size)
  const percent = `${Math.round((bytes / size) * 100)}%`
  byId('progressBox').hidden = false
  byId('progress').style.inlineSize = percent
  byId('progressPercent').textContent = percent
  byId('progressText').textContent = sent
    ? `تم رفع ${megabytes(bytes, 1)} من ${megabytes(size, 1)} ميجابايت (الجزء ${sent} من ${total})...`
    : 'جاري التجهيز...'
}

fileInput.addEventListener('change', () => handleFileSelected(fileInput.files?.[0]))
for (const event of ['dragover', 'dragleave', 'drop'] as const)
  dropzone.addEventListener(event, (drag) => {
    drag.preventDefault()
    dropzone.classList.toggle('is-over', event === 'dragover')
    if (event === 'drop') handleFileSelected(drag.dataTransfer?.files[0])
  })
bindClicks({ btnResetFile: resetFile })
bindForm('uploadForm', { busy: 'جارٍ الرفع...', send: startChunkedUpload })
