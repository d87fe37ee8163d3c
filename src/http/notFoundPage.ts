/** The 404 page. Its styles are inline, so that it also works if files are missing. */
export const notFoundPage = `<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>404 Not Found - VUVIDAZUR AZE</title>
<style>
  body {
    display: grid; min-height: 100vh; margin: 0; padding: 24px; box-sizing: border-box; place-content: center;
    justify-items: center; background: #f3f5f8; color: #17202e; text-align: center;
    font: 400 16px/1.6 "Segoe UI", system-ui, sans-serif;
  }
  svg { width: 40px; height: 40px; }
  h1 { margin: 20px 0 0; font-size: 56px; font-weight: 700; line-height: 1.1; font-variant-numeric: tabular-nums; }
  p { max-width: 42ch; margin: 8px 0 28px; color: #4a5567; text-wrap: balance; }
  a {
    padding: 8px 20px; border-radius: 6px; background: #1d4a94; color: #fff; font-size: 15px; font-weight: 600;
    text-decoration: none;
  }
  a:hover { background: #163a76; }
  a:focus-visible { outline: 2px solid #1d4a94; outline-offset: 2px; }
</style>
</head>
<body>
<svg viewBox="0 0 32 32" aria-hidden="true">
  <rect width="32" height="32" rx="7" fill="#1d4a94"/>
  <path d="M6 7.5 15 13v12.5L6 20z" fill="#fff"/>
  <path d="M26 7.5 17 13v12.5l9-5.5z" fill="#a9c3ee"/>
</svg>
<h1>404</h1>
<p>The requested page or resource could not be found on VUVIDAZUR AZE platform.</p>
<a href="/">Return to Home</a>
</body>
</html>
`
