/*
 * Holds the one table of the app's areas that the guide describes; the start page lists them in
 * this order.
 */
import { Bot, Cloud, Code, FolderInput, Globe, Image, Layers, Package, Terminal, Wrench } from 'lucide-react'

export const TERVIK_PANELS = [
  { id: 'editor', label: 'Code Editor', Icon: Code, tagline: 'Write and run R code' },
  { id: 'console', label: 'R Console', Icon: Terminal, tagline: 'See output and type commands directly' },
  { id: 'environment', label: 'Environment', Icon: Layers, tagline: "See everything stored in R's memory" },
  { id: 'packages', label: 'Packages', Icon: Package, tagline: 'Install and manage R packages' },
  { id: 'spatial', label: 'Spatial Editor', Icon: Globe, tagline: 'View and edit geographic data' },
  { id: 'plotting', label: 'Plotting Panel', Icon: Image, tagline: 'Preview charts and graphs' },
  { id: 'ai', label: 'AI Assistant', Icon: Bot, tagline: 'Get coding help from AI' },
  { id: 'toolbox', label: 'Toolbox', Icon: Wrench, tagline: 'Run spatial tools without writing code' },
  { id: 'loaddata', label: 'Load Data', Icon: FolderInput, tagline: 'Import data files into R' },
  { id: 'connector', label: 'Data Connector', Icon: Cloud, tagline: 'Connect to external data sources' },
] as const

/**
 * The ids are derived from the table, which works because "as const" keeps them as literals.
 * Adding a panel therefore makes GUIDE_TEXT fail to compile until it has a page for the new id.
 */
export type GuidePanelId = (typeof TERVIK_PANELS)[number]['id']

/**
 * Gives the panel's entry, typed as possibly undefined.
 */
export const findGuidePanel = (id: GuidePanelId) => TERVIK_PANELS.find((panel) => panel.id === id)
