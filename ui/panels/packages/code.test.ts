/*
 * Checks the exact R code that buildCode returns for each kind of source, including quoting,
 * trimming and the choice of remote installer.
 */
import { expect, test } from 'vitest'
import { buildCode, type Installation } from './code'

/**
 * The source is 'remote', so rows that test a spec need to give nothing else.
 */
const BLANK: Installation = {
  source: 'remote',
  cranNames: [],
  localPath: '',
  localType: 'source',
  remoteSpec: '',
  libPath: '',
}

// The last two rows differ only in case: the prefix must be lower case, or the spec goes to GitHub
// whole.
test.each<[Partial<Installation>, string]>([
  [{ source: 'cran', cranNames: ['sf', 'terra'] }, 'install.packages(c("sf", "terra"), repos = "repo")'],
  [
    { source: 'local', localPath: 'C:\\a.zip', localType: 'binary' },
    'install.packages("C:\\\\a.zip", repos = NULL, type = "binary")',
  ],
  [{ remoteSpec: ' bioc::limma ', libPath: '/a "b"' }, 'BiocManager::install("limma", lib = "/a \\"b\\"")'],
  [{ remoteSpec: 'http://host/a.tar.gz' }, 'remotes::install_url("http://host/a.tar.gz")'],
  [{ remoteSpec: 'gitlab::a/b' }, 'remotes::install_gitlab("a/b")'],
  [{ remoteSpec: 'GITLAB::a/b' }, 'remotes::install_github("GITLAB::a/b")'],
])('%j', (fields, code) => expect(buildCode({ ...BLANK, ...fields }, 'repo')).toBe(code))
