/** Registers all kinds of documents, for tests of modules that may not import them. */
import '../src/ledger/journal/documentKinds.ts'
import '../src/manufacturing/documentKinds.ts'
import '../src/payroll/documentKinds.ts'
import '../src/stock/documentKinds.ts'
import '../src/trading/documentKinds.ts'
