import './knowledge'
import './tool-servers'
