import { Placeholder } from '@/core/components/Placeholder'

export function DatabasePanel() {
  return <Placeholder title="This panel" />
}
