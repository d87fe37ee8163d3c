/** The screens of the application. Each subject joins `erpModules` when it is loaded. */
import '../screens/accounting/lists/index.ts'
import '../screens/apps/directory.ts'
