/** The fifteen manufacturing reports: on screen, in print and as workbooks. */
import './screen.ts'
