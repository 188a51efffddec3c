/*
 * Defines the app's button: a table of class names by variant and size, and a component that
 * applies it to a native button. What the caller leaves out falls back to the default variant and
 * size, and the caller's own classes are added after those of the table.
 */
import { cva, type VariantProps } from 'class-variance-authority'
import type { ComponentProps } from 'react'
import { cn } from './cn'

export const buttonVariants = cva(
  `inline-flex flex-none items-center justify-center gap-2 whitespace-nowrap rounded-md font-medium transition-colors
   disabled:pointer-events-none disabled:opacity-50`,
  {
    variants: {
      variant: {
        default: 'bg-accent text-on-accent shadow-xs hover:bg-accent-hover focus-visible:outline-offset-1',
        destructive: 'bg-error text-on-error hover:bg-error/85 focus-visible:outline-offset-1',
        outline: 'border hover:bg-hover active:bg-press',
        secondary: 'bg-hover hover:bg-press',
        ghost: 'text-muted hover:bg-hover hover:text-fg active:bg-press',
        link: 'text-accent underline-offset-2 hover:underline',
      },
      size: {
        default: 'h-9 px-4 text-sm',
        /** Dialogs and empty panels. */
        sm: 'h-7 gap-1.5 px-3 text-xs',
        /** A text button in a panel's header or bar. */
        xs: 'h-6 gap-1.5 px-1.5 font-normal text-xs [&>svg]:size-3.5',
        lg: 'h-10 px-8 text-sm',
        icon: 'size-9',
      },
    },
    defaultVariants: { variant: 'default', size: 'default' },
  },
)

export type ButtonProps = ComponentProps<'button'> & VariantProps<typeof buttonVariants>

/**
 * The type defaults to button because a button inside a form otherwise submits it. A caller that
 * wants this has to pass submit.
 */
export function Button({ variant, size, className, type = 'button', ...props }: ButtonProps) {
  return <button type={type} className={cn(buttonVariants({ variant, size }), className)} {...props} />
}

/**
 * Props can replace the outline variant and the small size but not the label, because children
 * written in JSX win over spread ones.
 */
export function CancelButton(props: ButtonProps) {
  return (
    <Button variant="outline" size="sm" {...props}>
      Cancel
    </Button>
  )
}
