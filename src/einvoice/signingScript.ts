/**
 * PowerShell script that signs a file with a certificate of the current Windows user: SHA-256, detached
 * signature. If a serial number is given, no other certificate is used. Values are passed as environment
 * variables, so that no outside input becomes part of the script.
 *
 * CAdES-BES requires the attribute "signing-certificate-v2". It holds the fingerprint of the certificate
 * inside three nested sequences with one member each.
 */
export const SIGNING_SCRIPT = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
Add-Type -AssemblyName System.Security

function Get-Hex($text) { ($text -replace '[^0-9A-Fa-f]', '').ToUpperInvariant() }

$data = [System.IO.File]::ReadAllBytes($env:ETA_DATA_PATH)
$wanted = $env:ETA_CERT_SERIAL
$store = New-Object System.Security.Cryptography.X509Certificates.X509Store 'My', 'CurrentUser'
$store.Open('ReadOnly')
try {
  $now = Get-Date
  $certificate = $store.Certificates |
    Where-Object { $_.HasPrivateKey -and $_.NotBefore -le $now -and $_.NotAfter -ge $now } |
    Where-Object { -not $wanted -or (Get-Hex $_.SerialNumber) -eq $wanted -or (Get-Hex $_.Thumbprint) -eq $wanted } |
    Select-Object -First 1
  if (-not $certificate) {
    [Console]::Error.WriteLine('NO_VALID_SIGNING_CERT')
    exit 1
  }

  $content = New-Object System.Security.Cryptography.Pkcs.ContentInfo -ArgumentList (, $data)
  $cms = New-Object System.Security.Cryptography.Pkcs.SignedCms $content, $true
  $signer = New-Object System.Security.Cryptography.Pkcs.CmsSigner $certificate
  $signer.DigestAlgorithm = New-Object System.Security.Cryptography.Oid '2.16.840.1.101.3.4.2.1'
  $signer.IncludeOption = 'EndCertOnly'
  [void]$signer.SignedAttributes.Add((New-Object System.Security.Cryptography.Pkcs.Pkcs9SigningTime))
  $fingerprint = [System.Security.Cryptography.SHA256]::Create().ComputeHash($certificate.RawData)
  [byte[]]$reference = (0x30, 0x26, 0x30, 0x24, 0x30, 0x22, 0x04, 0x20) + $fingerprint
  $attribute = New-Object System.Security.Cryptography.AsnEncodedData '1.2.840.113549.1.9.16.2.47', $reference
  [void]$signer.SignedAttributes.Add($attribute)
  $cms.ComputeSignature($signer, $false)
  [Console]::Out.Write([Convert]::ToBase64String($cms.Encode()))
} finally {
  $store.Close()
}
`
