/** Loads the lists of the accounting workspace. */
import './accounts.ts'
import './expenses.ts'
import './journal.ts'
import './payments.ts'
