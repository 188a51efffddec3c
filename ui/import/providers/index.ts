/*
 * Gathers the providers of this folder in one flat list and groups that list by category. The
 * contract sets the order of the categories, and the list sets the order inside each. A provider
 * takes part in both only once it is imported and entered here.
 */
import { API_CATEGORY_ORDER, type ApiProvider } from '../web/contract'
import { ckanProvider } from './ckan'
import { erddapProvider } from './erddap'
import { erddapGridProvider } from './erddap-grid'
import { esriProvider } from './esri'
import { esriImageProvider } from './esri-image'
import { macrostratProvider } from './macrostrat'
import { odataProvider } from './odata'
import { ogcapiProvider } from './ogcapi'
import { sdmxProvider } from './sdmx'
import { socrataProvider } from './socrata'
import { stacProvider } from './stac'
import { wcsProvider } from './wcs'
import { wfsProvider } from './wfs'
import { wmsProvider } from './wms'

/** The chips of a category follow this order. */
export const API_PROVIDERS: ApiProvider[] = [
  ckanProvider,
  socrataProvider,
  esriProvider,
  ogcapiProvider,
  wfsProvider,
  macrostratProvider,
  esriImageProvider,
  wcsProvider,
  wmsProvider,
  stacProvider,
  erddapGridProvider,
  erddapProvider,
  sdmxProvider,
  odataProvider,
]

export function providersByCategory(): { category: string; providers: ApiProvider[] }[] {
  // A category without providers is dropped, so callers get no empty group. A provider whose
  // category is absent from API_CATEGORY_ORDER would land in no group.
  return API_CATEGORY_ORDER.map((category) => ({
    category,
    providers: API_PROVIDERS.filter((provider) => provider.category === category),
  })).filter(({ providers }) => providers.length > 0)
}
