/*
 * Collects the choices for a package install and starts it as an R job. One Installation object
 * holds the fields of all three sources, and the chosen source decides which inputs are drawn and
 * checked. The inputs report patches, which are merged into that object. On submit, PackageDialog
 * calls validate and then send, which turns the fields into R code and passes it to startJob. The
 * CRAN list behind the suggestions is fetched separately, once the dialog is open with CRAN as its
 * source.
 */
import { Fragment, useEffect, useState } from 'react'
import { Field, Input } from '@/core/components/fields'
import { RadioGroup } from '@/core/components/RadioGroup'
import { rClient } from '@/core/r/client'
import type { CranPackage, PackageLibrary } from '@/core/r/protocol'
import { settled } from '@/core/r/run'
import { usePackagesStore } from '@/core/stores/packages'
import { startJob } from './actions'
import { buildCode, detectLocalType, type Installation, remoteCode } from './code'
import { type DialogProps, LibrarySelect, PackageDialog, PathField } from './PackageDialog'
import { PackageTagInput } from './PackageTagInput'

const BLANK: Installation = {
  source: 'cran',
  cranNames: [],
  localPath: '',
  localType: 'source',
  remoteSpec: '',
  libPath: '',
}
const SPEC_FORMS = ['user/repo[@ref]', 'bioc::pkg', 'https://url', 'gitlab::user/repo']

/**
 * An empty CRAN choice is left to the disabled flag of the submit button. Fields of the other
 * sources are ignored, so a blank localPath doesn't hold up a remote install.
 */
function validate({ source, localPath, remoteSpec }: Installation): string | null {
  if (source === 'local' && localPath.trim() === '') return 'Select or enter a local file path.'
  return source === 'remote' && remoteSpec.trim() === '' ? 'Enter a package spec.' : null
}

/** Fetched when first wanted. A list that didn't come is asked for again at the next opening. */
function useCranList(open: boolean, wanted: boolean) {
  const [packages, setPackages] = useState<CranPackage[]>([])
  const [state, setState] = useState<'unasked' | 'loading' | 'answered'>('unasked')
  // This runs during render and can't loop, since its condition is false once the state is
  // 'unasked'. It waits until the dialog is closed, because a reset while open would make the
  // effect ask again straight after each failure.
  if (!open && state === 'answered' && packages.length === 0) setState('unasked')

  useEffect(() => {
    // Setting 'loading' runs the effect again, and this check then stops a second request. It also
    // keeps a list that has arrived from being fetched anew.
    if (!open || !wanted || state !== 'unasked') return
    setState('loading')
    void settled(rClient.getCranList()).then((reply) => {
      if (reply.success) setPackages(reply.packages)
      // Set after a failure too, which ends the loading display. The list is then still empty, and
      // that is how the reset above recognises a failed try.
      setState('answered')
    })
  }, [open, wanted, state])

  // 'unasked' counts as loading, so the render before the effect runs doesn't look like an empty
  // list.
  return { cranPackages: packages, isLoading: state !== 'answered' }
}

/**
 * Cancelling drops the tagged CRAN names, while the other fields keep their values for the next
 * opening.
 */
export function InstallPackageDialog({ libraries, ...dialog }: DialogProps & { libraries: PackageLibrary[] }) {
  const [fields, setFields] = useState(BLANK)
  const change = (patch: Partial<Installation>) => setFields((before) => ({ ...before, ...patch }))
  const { source, cranNames, libPath } = fields
  const cranList = useCranList(dialog.open, source === 'cran')

  return (
    <PackageDialog
      {...dialog}
      title="Install Package"
      action="Install"
      busyAction="Installing..."
      failed="Installation failed."
      disabled={source === 'cran' && cranNames.length === 0}
      errorScope={source}
      validate={() => validate(fields)}
      send={() => startJob(buildCode(fields, usePackagesStore.getState().repository))}
      onCancel={() => change({ cranNames: [] })}
    >
      <RadioGroup
        label="Source"
        groups={[['cran', 'local', 'remote']]}
        labels={{ cran: 'CRAN', local: 'Local File', remote: 'Remote' }}
        value={source}
        onChange={(source) => change({ source })}
      />
      {source === 'cran' && (
        <PackageTagInput {...cranList} value={cranNames} onChange={(cranNames) => change({ cranNames })} />
      )}
      {source === 'local' && <LocalFields {...fields} change={change} />}
      {source === 'remote' && <RemoteFields {...fields} change={change} />}
      <LibrarySelect libraries={libraries} value={libPath} onChange={(libPath) => change({ libPath })} />
    </PackageDialog>
  )
}

type FieldsProps = Installation & { change(patch: Partial<Installation>): void }

/**
 * Each change of the path, typed or browsed, sets the type anew: pkg.zip gives binary, pkg.tar.gz
 * gives source. A type picked by hand therefore lasts until the path is next edited.
 */
function LocalFields({ localPath, localType, change }: FieldsProps) {
  return (
    <>
      <PathField
        label="File"
        placeholder="/path/to/pkg.tar.gz"
        value={localPath}
        onChange={(localPath) => change({ localPath, localType: detectLocalType(localPath) })}
        browse={() => desktopBridge.dialog.openPackageFile()}
      />
      <RadioGroup
        label="Type:"
        groups={[['source', 'binary']]}
        labels={{ source: 'Source', binary: 'Binary' }}
        value={localType}
        onChange={(localType) => change({ localType })}
      />
    </>
  )
}

/**
 * The preview calls the same remoteCode as buildCode does, so it shows the code that would be
 * sent, chosen library included.
 */
function RemoteFields({ remoteSpec, libPath, change }: FieldsProps) {
  return (
    <>
      <Field label="Spec" stacked>
        <Input
          data-autofocus
          placeholder="e.g. tidyverse/ggplot2"
          value={remoteSpec}
          onChange={(event) => change({ remoteSpec: event.target.value })}
        />
      </Field>
      {remoteSpec.trim() !== '' && (
        <div className="grid gap-0.5 rounded-md border bg-canvas px-2 py-1.5">
          <span className="text-2xs text-muted">Preview</span>
          <code className="wrap-anywhere select-text">{remoteCode(remoteSpec, libPath)}</code>
        </div>
      )}
      <p className="text-2xs text-muted [&>b]:font-medium [&>b]:text-soft">
        Formats:{' '}
        {SPEC_FORMS.map((form, index) => (
          <Fragment key={form}>
            {index > 0 && ' · '}
            <b>{form}</b>
          </Fragment>
        ))}
        <br />
        Requires: <b>remotes</b> (or <b>BiocManager</b> for bioc:: specs)
      </p>
    </>
  )
}
