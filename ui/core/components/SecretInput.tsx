/*
 * Wraps a text field whose type switches between password and text. The choice lives in this
 * component alone, so each new mount starts hidden, while the value belongs to whatever the caller
 * passes through.
 */
import { Eye, EyeOff } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { Input } from './fields'
import { IconButton } from './IconButton'

/** Hides what is typed, until the eye beside it is pressed. */
export function SecretInput(props: Omit<ComponentProps<'input'>, 'type' | 'className'>) {
  const [isShown, setShown] = useState(false)
  return (
    <div className="relative flex items-center">
      <Input type={isShown ? 'text' : 'password'} className="pr-8 font-mono" {...props} />
      <IconButton
        icon={isShown ? EyeOff : Eye}
        label={isShown ? 'Hide' : 'Show'}
        className="absolute right-0.5"
        onClick={() => setShown(!isShown)}
      />
    </div>
  )
}
