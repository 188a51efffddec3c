import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { App } from './app/App'
import './core/style.css'

const container = document.getElementById('root')
if (!container) throw new Error('The page has no root element')

// At once: the shell sends its first events as soon as the page has loaded, and someone must be listening.
flushSync(() => createRoot(container).render(<App />))
