/** Prints one element of the page with its styles. Ends when the user has closed the print dialog. */
export async function printElement(element: Element, title: string): Promise<void> {
  const frame = document.createElement('iframe');
  frame.style.cssText = 'position: fixed; inline-size: 0; block-size: 0; border: 0';
  document.body.append(frame);
  const page = frame.contentDocument;
  const view = frame.contentWindow;
  if (!page || !view) return frame.remove();

  page.title = title;
  page.documentElement.className = document.documentElement.className;
  page.documentElement.style.cssText = document.documentElement.style.cssText;
  const looks = document.querySelectorAll('style, link[rel="stylesheet"]');
  page.head.append(...[...looks].map((look) => page.importNode(look, true)));
  const copy = page.importNode(element, true);
  // Shadows aren't printed.
  copy.setAttribute('style', 'box-shadow: none');
  page.body.append(copy);
  page.body.style.cssText = 'overflow: visible; position: static; block-size: auto; background: white';
  const pending = [
    ...page.querySelectorAll<HTMLLinkElement>('link'),
    ...[...page.images].filter(({ complete }) => !complete),
  ];
  await Promise.all(
    pending.map(
      (part) =>
        new Promise<unknown>((done) => {
          part.addEventListener('load', done);
          part.addEventListener('error', done);
          // Doesn't wait any longer for pictures that can't be loaded.
          setTimeout(done, 3000);
        }),
    ),
  );
  await page.fonts.ready;
  view.print();
  frame.remove();
}
