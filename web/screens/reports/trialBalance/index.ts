/** Loads the trial balance report. */
import './screen.ts'
