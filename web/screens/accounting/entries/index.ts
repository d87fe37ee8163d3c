/** The dialogs and acts of journal entries and expenses. */
import './actions.ts'
import './datedEntry.ts'
import './details.ts'
import './entryForm.ts'
import './expense.ts'
import './printing.ts'
