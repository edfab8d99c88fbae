import './ai'
import './local-server'
import './storage'
import './appearance'
