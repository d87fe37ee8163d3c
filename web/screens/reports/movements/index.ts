/** What has moved in the warehouses, on screen and on paper. */
import './paper.ts'
import './screen.ts'
