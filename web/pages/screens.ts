/** The screens of the application. Each subject joins `erpModules` when it is loaded. */
import '../screens/apps/directory.ts'
