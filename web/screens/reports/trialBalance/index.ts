/** The trial balance with its audit: on screen, on paper and as a workbook. */
import './screen.ts'
