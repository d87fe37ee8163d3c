@cd /d "%~dp0"
@call npm start -- --open || pause
