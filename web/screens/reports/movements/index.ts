/** Loads the warehouse movement report. */
import './paper.ts'
import './screen.ts'
