/*
 * Waits for the shell's setup, then applies theme and scale before the first render, so that the
 * dialog does not change its looks after appearing.
 */
import { createRoot } from 'react-dom/client'
import '@/core/style.css'
import { applyTheme, applyUiScale } from '@/core/themes/store'
import { readUiScale } from '@/core/themes/ui-scale'
import { FileChooser } from './FileChooser'
import { ask } from './requests'

const setup = await ask('setup')
applyTheme(String(setup.appearance.theme))
applyUiScale(readUiScale(setup.appearance.uiScale))

const root = document.getElementById('root')
if (root) createRoot(root).render(<FileChooser setup={setup} />)
