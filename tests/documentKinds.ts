/** All kinds of documents, for tests of rooms that stand below those of the documents. */
import '../src/ledger/journal/documentKinds.ts'
import '../src/manufacturing/documentKinds.ts'
import '../src/payroll/documentKinds.ts'
import '../src/stock/documentKinds.ts'
import '../src/trading/documentKinds.ts'
