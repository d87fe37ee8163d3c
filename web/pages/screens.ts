/** The screens of the application. Each subject joins `erpModules` when it is loaded. */
import '../screens/accounting/index.ts'
import '../screens/apps/directory.ts'
import '../screens/dashboard/screen.ts'
import '../screens/fiscal/index.ts'
import '../screens/parties/index.ts'
import '../screens/reports/movements/index.ts'
import '../screens/stock/index.ts'
import '../screens/trade/index.ts'
