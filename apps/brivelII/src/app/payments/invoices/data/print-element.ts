/** Pictures that take longer to load than this are missing in the print. */
const MAX_LOADING_MS = 3000;

/** The frame of the last print. */
let lastFrame: HTMLIFrameElement | undefined;

/** Prints one element of the page with its styles. */
export async function printElement(element: Element, title: string): Promise<void> {
  lastFrame?.remove();
  const frame = document.createElement('iframe');
  lastFrame = frame;
  // An iPhone still reads the frame while the print dialog is open, so it stays in the page. Nobody should find it there.
  frame.inert = true;
  frame.style.cssText = 'position: fixed; inline-size: 0; block-size: 0; border: 0';
  document.body.append(frame);
  const { contentDocument: page, contentWindow: pageWindow } = frame;
  if (!page || !pageWindow) return;

  page.title = title;
  copyStyles(page);
  const copy = page.importNode(element, true);
  // Shadows aren't printed.
  copy.setAttribute('style', 'box-shadow: none');
  page.body.append(copy);
  page.body.style.cssText = 'overflow: visible; position: static; block-size: auto; background: white';

  const styleSheets = [...page.querySelectorAll<HTMLLinkElement>('link')];
  const pendingImages = [...page.images].filter((image) => !image.complete);
  await Promise.all([...styleSheets, ...pendingImages].map(waitUntilLoaded));
  await page.fonts.ready;
  pageWindow.print();
}

/** Copies the styles of the app to another document. */
function copyStyles(page: Document): void {
  const appRoot = document.documentElement;
  page.documentElement.className = appRoot.className;
  page.documentElement.style.cssText = appRoot.style.cssText;
  const styleElements = [...document.querySelectorAll('style, link[rel="stylesheet"]')];
  page.head.append(...styleElements.map((styleElement) => page.importNode(styleElement, true)));
}

/** Waits for a style sheet or a picture. Stops waiting if it can't be loaded, or takes too long. */
function waitUntilLoaded(element: HTMLElement): Promise<unknown> {
  return new Promise<unknown>((resolve) => {
    element.addEventListener('load', resolve);
    element.addEventListener('error', resolve);
    setTimeout(resolve, MAX_LOADING_MS);
  });
}
