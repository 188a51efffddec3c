import { Placeholder } from '@/core/components/Placeholder'

export function PackagePanel() {
  return <Placeholder title="This panel" />
}
