import { escapeHtml } from '../../core/text.ts'

export interface Addressee {
  name: string
  email: string
  company: string | null
}

export const isMailConfigured = (): boolean =>
  Boolean(process.env.QORVELIUM_SMTP_URL && process.env.QORVELIUM_MAIL_FROM)

/**
 * Sends the link for a new password. Without a mail server in the settings nothing is sent, and the company's
 * administrator has to set a new password.
 */
export async function sendResetLink(to: Addressee, token: string): Promise<void> {
  const { QORVELIUM_SMTP_URL: server, QORVELIUM_MAIL_FROM: from } = process.env
  if (!server || !from) return
  // Loaded on demand, because few servers ever send mail, and the others start faster without the library.
  const { createTransport } = await import('nodemailer')
  await createTransport(server).sendMail({
    from,
    to: { name: to.name, address: to.email },
    ...letter(to, resetLink(token)),
  })
}

export const resetLink = (token: string): string => `${publicUrl()}/forgot-password?token=${token}`

/**
 * The public address of this server. It comes from the settings, because the host name in a request can be
 * forged.
 */
function publicUrl(): string {
  const { QORVELIUM_PUBLIC_URL: address, PORT: port } = process.env
  return (address || `http://localhost:${port || 3000}`).replace(/\/+$/, '')
}

function letter({ name, company }: Addressee, link: string) {
  const subject = 'إعادة تعيين كلمة المرور'
  const greeting = `مرحباً ${name}،`
  const account = company ? `حسابك في ${company}` : 'حسابك'
  const request = `وصلنا طلب لإعادة تعيين كلمة مرور ${account}. لاختيار كلمة مرور جديدة افتح الرابط التالي خلال 15 دقيقة:`
  const notice = 'إذا لم تطلب ذلك فتجاهل هذه الرسالة؛ كلمة مرورك الحالية لم تتغير.'
  return {
    subject,
    text: [greeting, request, link, notice].join('\n\n'),
    html: `<!doctype html>
<html lang="ar" dir="rtl">
<body style="margin: 0; padding: 24px; font: 16px/1.8 Tahoma, Arial, sans-serif; color: #1f2937">
<p>${escapeHtml(greeting)}</p>
<p>${escapeHtml(request)}</p>
<p><a href="${escapeHtml(link)}">${subject}</a></p>
<p>${notice}</p>
</body>
</html>`,
  }
}
