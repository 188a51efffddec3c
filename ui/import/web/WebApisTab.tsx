import { Placeholder } from '@/core/components/Placeholder'

export function WebApisTab(_props: { onClose(): void }) {
  return <Placeholder title="Web APIs">It will browse web services and load their data into R.</Placeholder>
}
