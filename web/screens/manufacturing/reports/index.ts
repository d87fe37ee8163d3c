/** The fifteen manufacturing reports: on screen, on paper and as workbooks. */
import './screen.ts'
