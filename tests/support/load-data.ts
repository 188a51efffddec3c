/** The Load Data dialog, worked as a user would. */
import { join } from 'node:path'
import type { App } from './app'

/** `app` is asked for at each step, so a test file can name the steps before it has launched. */
export function loadData(app: () => App) {
  const dialog = () => app().page.getByRole('dialog', { name: 'Load Data' })
  const button = (name: string) => dialog().getByRole('button', { name, exact: true })

  return {
    dialog,
    button,
    /** A previewed column. */
    row: (name: string) => dialog().getByRole('group', { name, exact: true }),
    open: () => app().page.getByRole('button', { name: 'Load Data' }).click(),

    /** Chooses a file of the application's home folder. */
    async browse(file: string) {
      await button('Browse...').click()
      await app().chooseFile(join(app().dir, file))
      await dialog().getByText(file, { exact: true }).waitFor()
    },

    async load() {
      await button('Load').click()
      await dialog().waitFor({ state: 'detached' })
    },
  }
}
