import { Placeholder } from '@/core/components/Placeholder'

export function EnvironmentPanel() {
  return <Placeholder title="This panel" />
}
