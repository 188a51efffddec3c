// A link in this frame would resolve against the application's address and load the application into it. Asking for a
// new window, which the sandbox refuses, makes links harmless even before the page has loaded and is listened to.
const INERT_LINKS = '<base target="_blank">'

function scrollToAnchor(page: Document, fragment: string) {
  const find = (name: string) => page.getElementById(name) ?? page.getElementsByName(name)[0]
  const target = fragment ? (find(fragment) ?? find(decodeURIComponent(fragment))) : page.documentElement
  target?.scrollIntoView()
}

function followLinks(page: Document) {
  page.addEventListener('click', (event) => {
    const href = [...page.links].find((link) => event.composedPath().includes(link))?.getAttribute('href')
    if (typeof href !== 'string') return
    event.preventDefault()
    if (href.startsWith('#')) scrollToAnchor(page, href.slice(1))
    // The shell hands such a request to the system's browser.
    else if (/^https?:\/\//i.test(href)) window.open(href, '_blank', 'noopener')
  })
}

/** Shows an HTML document without running any of it. */
export function HtmlViewer({ html }: { html: string }) {
  return (
    <iframe
      title="Help content"
      sandbox="allow-same-origin"
      srcDoc={INERT_LINKS + html}
      className="min-h-0 w-full flex-1"
      onLoad={({ currentTarget }) => currentTarget.contentDocument && followLinks(currentTarget.contentDocument)}
    />
  )
}
