/** Loads the dialogs and actions for journal entries and expenses. */
import './actions.ts'
import './datedEntry.ts'
import './details.ts'
import './entryForm.ts'
import './expense.ts'
import './printing.ts'
