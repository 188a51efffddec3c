/*
 * Collects what to update, by scope, and starts it as an R job. The scope decides which fields are
 * drawn, which are checked by validate and which buildUpdateCode reads. What the user has changed
 * is kept apart from the defaults, and both are merged on each render into the fields that the
 * inputs show. PackageDialog runs validate and then send on submit.
 */
import { useMemo, useState } from 'react'
import { Checkbox, Field, Input } from '@/core/components/fields'
import { RadioGroup } from '@/core/components/RadioGroup'
import type { PackageLibrary } from '@/core/r/protocol'
import { usePackagesStore } from '@/core/stores/packages'
import { toggled } from '../tree-keys'
import { startJob } from './actions'
import { buildUpdateCode, type Update } from './code'
import { installedCandidates } from './model'
import { type DialogProps, LibrarySelect, PackageDialog } from './PackageDialog'
import { PackageTagInput } from './PackageTagInput'

/**
 * The repository is left out because its default comes from the store and can change.
 */
const BLANK: Omit<Update, 'repos'> = { scope: 'all', libraryPaths: [], packageNames: [], libPath: '' }

/**
 * Scope 'all' needs no selection and passes. A list left over from another scope isn't looked at.
 */
function validate({ scope, libraryPaths, packageNames }: Update): string | null {
  if (scope === 'library' && libraryPaths.length === 0) return 'Select at least one library.'
  return scope === 'specific' && packageNames.length === 0 ? 'Select at least one package.' : null
}

export function UpdatePackagesDialog({ libraries, ...dialog }: DialogProps & { libraries: PackageLibrary[] }) {
  const repository = usePackagesStore((state) => state.repository)
  // Holds only the fields that the user has touched, so an untouched repository follows the store.
  const [typed, setTyped] = useState<Partial<Update>>({})
  const change = (patch: Partial<Update>) => setTyped((before) => ({ ...before, ...patch }))
  // The order matters: later spreads win, so typed values override the defaults. An emptied
  // repository field stays empty, since the key is then present in typed and the store's value
  // doesn't return.
  const fields: Update = { ...BLANK, repos: repository, ...typed }
  const { scope, repos } = fields

  return (
    <PackageDialog
      {...dialog}
      title="Update Packages"
      action="Update"
      busyAction="Updating..."
      failed="Update failed."
      errorScope={scope}
      validate={() => validate(fields)}
      send={() => startJob(buildUpdateCode(fields))}
      onCancel={() => change({ libraryPaths: [], packageNames: [] })}
    >
      <RadioGroup
        label="Scope"
        groups={[['all', 'library', 'specific']]}
        labels={{ all: 'All', library: 'By library', specific: 'Specific packages' }}
        value={scope}
        onChange={(scope) => change({ scope })}
      />
      {scope === 'all' && (
        <p className="text-muted">Updates all installed non-base packages to their latest CRAN versions.</p>
      )}
      {scope === 'library' && <LibraryFields {...fields} libraries={libraries} change={change} />}
      {scope === 'specific' && <PackageFields {...fields} libraries={libraries} change={change} />}
      <Field label="Repository" stacked>
        <Input value={repos} onChange={(event) => change({ repos: event.target.value })} />
      </Field>
    </PackageDialog>
  )
}

type FieldsProps = Update & { libraries: PackageLibrary[]; change(patch: Partial<Update>): void }

/**
 * The paths are an array in the state and become a set just for toggled, then an array again. The
 * boxes show membership in libraryPaths, so a selection is still there after switching the scope
 * and back.
 */
function LibraryFields({ libraries, libraryPaths, change }: FieldsProps) {
  return (
    <Field label="Libraries" stacked group>
      <span className="grid max-h-36 flex-1 overflow-y-auto rounded-md border px-2 py-1">
        {libraries.map(({ path }) => (
          <Checkbox
            key={path}
            className="wrap-anywhere py-1"
            checked={libraryPaths.includes(path)}
            onChange={() => change({ libraryPaths: [...toggled(new Set(libraryPaths), path)] })}
          >
            {path}
          </Checkbox>
        ))}
      </span>
    </Field>
  )
}

/**
 * The package names are reinstalled into the library chosen here, which need not be the one they
 * were found in. Names can also be typed freely, so the list of installed packages only suggests
 * and doesn't restrict.
 */
function PackageFields({ libraries, packageNames, libPath, change }: FieldsProps) {
  // A stable array also spares PackageTagInput from filtering again on renders where the libraries
  // are the same.
  const candidates = useMemo(() => installedCandidates(libraries), [libraries])
  return (
    <>
      <PackageTagInput
        cranPackages={candidates}
        value={packageNames}
        onChange={(packageNames) => change({ packageNames })}
      />
      <p className="-mt-2 text-2xs text-muted">Only installed non-base packages are listed.</p>
      <LibrarySelect libraries={libraries} value={libPath} onChange={(libPath) => change({ libPath })} />
    </>
  )
}
