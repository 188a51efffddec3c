/*
 * Runs stored tabs and layers through applyWorkspaceData and checks which survive its test of the
 * texts that enter R code.
 */
import { expect, test } from 'vitest'
import { useEditorStore } from '@/core/stores/editor'
import { useSpatialStore } from '@/layers/spatial-store'
import { applyWorkspaceData } from './workspace'

/**
 * Both stores are emptied first: applyWorkspaceData leaves the old layers in place when none pass,
 * and those would count as restored.
 */
function restores(fields: object) {
  useEditorStore.setState({ tabs: [] })
  useSpatialStore.setState({ layers: [] })
  const tab = { id: 't', type: 'data-viewer', fileName: 'x', content: '', objectName: 'x', ...fields }
  applyWorkspaceData({ objectTabs: [tab], layers: [{ id: 'l', name: 'x', geojson: { features: [] }, ...fields }] })
  return { tab: useEditorStore.getState().tabs.length > 0, layer: useSpatialStore.getState().layers.length > 0 }
}

// In the second row the backslash escapes the backtick, so f() is still part of the name. In the
// sixth it escapes another backslash, so the name ends there and f() would be a call.
test.each([
  ['lst$`a b`[[2]][["q\\"); f("]]', true],
  ['`a\\`; f()`', true],
  ['f()', false],
  ['x[[f()]]', false],
  ['x\nf()', false],
  ['`a\\\\`; f(); `b`', false],
  ['x[["a"]]; f(); x[["b"]]', false],
  [['f()'], false],
])('a stored tab of the path %j comes back: %s', (path, isKept) => {
  expect(restores({ accessPath: path }).tab).toBe(isKept)
  expect(restores({ accessPath: '', objectName: path }).tab).toBe(isKept)
})

test.each([
  ['', true],
  ['package:data.table', true],
  ['my env (old)', true],
  ['as.environment("e")$inner', true],
  ['f()$e', false],
  ['as.environment(f())', false],
  ['`e`; f()', false],
])('a stored tab and layer of the environment %j come back: %s', (envName, isKept) => {
  expect(restores({ envName })).toEqual({ tab: isKept, layer: isKept })
})
