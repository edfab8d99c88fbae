import './grid-view'
import './new-thread'
import './side'
