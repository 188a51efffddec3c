/*
 * Lets a user browse a Socrata portal, preview a dataset and get an R script that downloads it.
 * The dataset list comes from the shared discovery address, narrowed to the portal's host;
 * columns, values and rows come from the portal itself. The preview and the script take their
 * condition from the same buildWhere call, so they select by the same rules. getMetadata hands the
 * columns to rememberNumbers under the dataset's resource URL and buildCode passes that URL to
 * boundPages, so both must form it with resourceUrl.
 */
import { rComment, rName, rStr } from '@/core/r/code'
import { elements } from '@/core/records'
import type { ApiProvider, ProviderContext } from '../web/contract'
import { defaultOpsFor } from '../web/query'
import { BUILTIN_SERVERS, SOCRATA_DISCOVERY } from './addresses'
import { boundPages, rememberNumbers } from './declared-numbers'
import { fetchJson, hostOf, withParams } from './http'
import { codeLines, queryArguments, READ_RECORDS, SHOW_REFUSAL } from './r-lines'
import { columnValues, objectsAt, textAt } from './replies'
import { buildWhere, SOQL } from './where'

/**
 * A missing or blank key becomes "", which counts as false below, so that no token header is sent
 * or written.
 */
const appToken = ({ apiKeys }: ProviderContext) => apiKeys.socrata?.trim() ?? ''

function getJson(url: string, ctx: ProviderContext): Promise<unknown> {
  const token = appToken(ctx)
  return fetchJson(url, 'Socrata', token ? { headers: { 'X-App-Token': token } } : {})
}

const resourceUrl = (ctx: ProviderContext, dataset = '') =>
  `${ctx.baseUrl}/resource/${encodeURIComponent(dataset)}.json`

async function countRows(ctx: ProviderContext, dataset: string): Promise<number | undefined> {
  // A failed count becomes an empty reply, so the metadata still loads, only without a total.
  const [row] = elements(await getJson(`${resourceUrl(ctx, dataset)}?$select=count(*)`, ctx).catch(() => []))
  // The number may come back under either name. With neither, parseFloat gives NaN, which is
  // returned as undefined and not as a count of zero.
  const count = Number.parseFloat(textAt(row, 'count') || textAt(row, 'count_1'))
  return Number.isFinite(count) ? count : undefined
}

export const socrataProvider: ApiProvider = {
  id: 'socrata',
  label: 'Socrata',
  category: 'Open Data',
  description: 'Socrata (SODA) open-data portals. Pick a domain, then a dataset; query with SoQL.',
  builtinServers: BUILTIN_SERVERS.socrata,
  cascade: [{ key: 'dataset', label: 'Dataset', placeholder: 'Select a dataset' }],
  fullTextSearch: true,
  opsFor: defaultOpsFor,

  async listLevel(_level, _sel, ctx) {
    // There is one request and no paging, so the list asks for at most 250 datasets.
    const params = { domains: hostOf(ctx.baseUrl), only: 'datasets', limit: 250 }
    const catalogue = await getJson(withParams(`${SOCRATA_DISCOVERY}/api/catalog/v1`, params), ctx)
    // An entry without an id could not be requested later and is dropped; one without a name shows
    // its id.
    return objectsAt(catalogue, 'results').flatMap(({ resource }) => {
      const id = textAt(resource, 'id')
      return id ? [{ value: id, label: textAt(resource, 'name') || id }] : []
    })
  },

  async getMetadata({ dataset = '' }, ctx) {
    const view = await getJson(`${ctx.baseUrl}/api/views/${encodeURIComponent(dataset)}.json`, ctx)
    // Names that begin with a colon, such as :id, are Socrata's system fields and are left out
    // with the nameless ones.
    const fields = objectsAt(view, 'columns')
      .map((one) => ({ id: textAt(one, 'fieldName'), type: textAt(one, 'dataTypeName'), label: textAt(one, 'name') }))
      .filter(({ id }) => id !== '' && !id.startsWith(':'))
    rememberNumbers(resourceUrl(ctx, dataset), fields)
    return { fields, total: await countRows(ctx, dataset), spatial: false, queryable: true }
  },

  async distinctValues({ dataset }, field, ctx) {
    const name = encodeURIComponent(field)
    // Grouping by the field returns each value once, and the order decides which 1000 are kept
    // when there are more.
    const url = `${resourceUrl(ctx, dataset)}?$select=${name}&$group=${name}&$order=${name}&$limit=1000`
    return columnValues(elements(await getJson(url, ctx)), field)
  },

  async preview({ dataset }, query, ctx) {
    const params = { $limit: query.limit, $where: buildWhere(query, SOQL), $q: query.q.trim() }
    return objectsAt(await getJson(withParams(resourceUrl(ctx, dataset), params), ctx))
  },

  buildCode({ dataset }, query, varName, ctx) {
    // Each of these is "" when it does not apply, and the `&&` entries below then give "" in place
    // of a line of R.
    const [where, q, token] = [buildWhere(query, SOQL), query.q.trim(), appToken(ctx)]
    // The R loop asks for pages until one is empty or the limit is reached: a limit of 120000
    // gives pages of 50000, 50000 and 20000. Ordering by :id keeps the pages from overlapping or
    // skipping rows, and the offset is formatted because R may otherwise write 100000 as 1e+05.
    return codeLines(
      'library(httr2)\n',
      rComment(`Socrata (SoQL) — ${hostOf(ctx.baseUrl)}`),
      `.base <- ${rStr(resourceUrl(ctx, dataset))}`,
      where && `.where <- ${rStr(where)}`,
      q && `.q <- ${rStr(q)}`,
      '.page <- 50000L',
      `.max <- ${query.limit}L`,
      '.pages <- list(); .offset <- 0L',
      'repeat {',
      '  .req <- request(.base) |>',
      token && `    req_headers(\`X-App-Token\` = ${rStr(token)}) |>`,
      '    req_url_query(',
      queryArguments(
        '`$limit` = min(.page, .max - .offset)',
        '`$offset` = format(.offset, scientific = FALSE)',
        where && '`$where` = .where',
        q && '`$q` = .q',
        '`$order` = ":id"',
      ),
      '    )',
      `  .recs <- .req |> ${SHOW_REFUSAL} |> req_perform() |>\n    ${READ_RECORDS}`,
      '  if (is.null(.recs) || NROW(.recs) == 0) break',
      '  .pages[[length(.pages) + 1L]] <- as.data.frame(.recs, stringsAsFactors = FALSE)',
      '  .offset <- .offset + NROW(.recs)',
      '  if (.offset >= .max) break',
      '}',
      `${rName(varName)} <- ${boundPages(resourceUrl(ctx, dataset))}`,
    )
  },
}
