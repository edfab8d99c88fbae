import './frame'
import './dashboard'
