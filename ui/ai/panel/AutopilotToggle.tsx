/*
 * Switches the autopilot, with a warning before it goes on. Switching off needs no question, and
 * switching on skips it only if the user has dismissed the warning before. The mode and the
 * dismissal are kept in the store, while the open dialog and its tick are local state.
 */
import { TriangleAlert, Zap, ZapOff } from 'lucide-react'
import { useState } from 'react'
import { Button } from '@/core/components/Button'
import { ConfirmDialog } from '@/core/components/ConfirmDialog'
import { Checkbox } from '@/core/components/fields'
import { Tooltip } from '@/core/components/Tooltip'
import { switchAutopilotOff } from '../send'
import { useAiStore } from '../store'

export function AutopilotToggle() {
  const isOn = useAiStore((s) => s.autoPilotEnabled)
  const [isWarning, setWarning] = useState(false)
  const { setAutoPilot, setAutopilotWarningDismissed } = useAiStore.getState()

  // The dismissal is read at the click, as nothing drawn depends on it. Switching off goes through
  // the send module, while switching on only sets the store's flag.
  function handleAutopilotToggle() {
    if (isOn) switchAutopilotOff()
    else if (useAiStore.getState().autopilotWarningDismissed) setAutoPilot(true)
    else setWarning(true)
  }
  // The tick is stored only on confirming; cancelling leaves the warning in force.
  function enable(dismiss: boolean) {
    setAutoPilot(true)
    if (dismiss) setAutopilotWarningDismissed(true)
    setWarning(false)
  }

  return (
    <>
      <Tooltip side="top" text={isOn ? 'Disable Autopilot' : 'Enable Autopilot — allows AI to run R code'}>
        <Button
          variant="ghost"
          size="xs"
          aria-pressed={isOn}
          className="self-start aria-pressed:bg-warning/12 aria-pressed:text-warning"
          onClick={handleAutopilotToggle}
        >
          {isOn ? <Zap /> : <ZapOff />}
          Autopilot {isOn ? 'ON' : 'OFF'}
        </Button>
      </Tooltip>
      <AutopilotWarningDialog open={isWarning} onCancel={() => setWarning(false)} onConfirm={enable} />
    </>
  )
}

/**
 * `dismiss` travels with the confirmation, so the button's component needn't know of the tick
 * before.
 */
type WarningProps = { open: boolean; onCancel(): void; onConfirm(dismiss: boolean): void }

function AutopilotWarningDialog({ open, onCancel, onConfirm }: WarningProps) {
  // The dialog's component stays mounted while it is closed, so a tick outlasts a cancel and is
  // still there at the next opening.
  const [dismiss, setDismiss] = useState(false)
  return (
    <ConfirmDialog
      open={open}
      title="Enable Autopilot Mode?"
      confirmLabel="Enable Autopilot"
      onCancel={onCancel}
      onConfirm={() => onConfirm(dismiss)}
    >
      <p className="flex gap-3 text-fg">
        <TriangleAlert className="mt-0.5 size-5 text-warning" />
        Autopilot allows the AI model to execute R code directly in your live session.
      </p>
      <ul className="my-4 space-y-1.5 pl-2.5 -indent-2.5 text-xs [&_strong]:font-semibold [&_strong]:text-fg">
        <li>
          • The model can <strong>create, modify, or delete</strong> R objects and variables.
        </li>
        <li>
          • Some operations may be <strong>difficult or impossible to undo</strong>.
        </li>
        <li>• Never include sensitive data or secrets in your conversation.</li>
        <li>• Review the code the model runs before trusting its results.</li>
      </ul>
      <Checkbox checked={dismiss} onChange={setDismiss}>
        Don't show this warning again
      </Checkbox>
    </ConfirmDialog>
  )
}
