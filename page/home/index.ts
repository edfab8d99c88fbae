import './grid-view'
import './side'
