const SVG = 'http://www.w3.org/2000/svg';
const htmlEntities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" };
const decodeEntities = (text: string) =>
  text.replace(/&([\w#]+);/g, (all, name: string) => htmlEntities[name] ?? all);

/** In a drawing, a video is an image whose address ends with a time in seconds. */
const videoAddressPattern = /^(.+)#t=([\d.]+)$/;

/**
 * Displays a drawing of the app's own templates. Only the differences to the previous drawing are changed, so that
 * pictures don't reload and thirty frames a second are possible on a phone. Text is never parsed as HTML.
 */
export function showDrawing(host: Element, svg: string, isPlaying = false): void {
  const places: { parent: Element; next: Node | null }[] = [{ parent: host, next: host.firstChild }];
  for (const [, end, tag, attributes = '', isClosed, text] of svg.matchAll(
    /<(\/?)([\w]+)((?: [\w:-]+="[^"]*")*)(\/?)>|([^<]+)/g,
  )) {
    const place = places.at(-1);
    if (!place) return;
    if (end) {
      removeFromNode(place.next);
      places.pop();
    } else if (tag) {
      const element = getElementAt(place, tag, attributes, isPlaying);
      if (!isClosed) {
        places.push({ parent: element, next: element.firstChild });
      } else if (tag !== 'image') {
        removeFromNode(element.firstChild);
      }
    } else if (text) {
      const words = decodeEntities(text);
      if (place.next?.nodeType === Node.TEXT_NODE) {
        if (place.next.nodeValue !== words) {
          place.next.nodeValue = words;
        }
        place.next = place.next.nextSibling;
      } else {
        place.parent.insertBefore(document.createTextNode(words), place.next);
      }
    }
  }
  removeFromNode(places[0]?.next ?? null);
}

/** Removes a node and all nodes that follow it. */
function removeFromNode(node: Node | null): void {
  for (let next = node; next;) {
    const gone = next;
    next = gone.nextSibling;
    gone.parentNode?.removeChild(gone);
  }
}

/** Returns the element for this position. An existing element of the same kind is reused. */
function getElementAt(
  place: { parent: Element; next: Node | null },
  tag: string,
  written: string,
  isPlaying: boolean,
): Element {
  const attributes = new Map(
    [...written.matchAll(/ ([\w:-]+)="([^"]*)"/g)].map(([, name = '', value = '']) => [
      name,
      decodeEntities(value),
    ]),
  );
  const [, address, time] = (tag === 'image' && videoAddressPattern.exec(attributes.get('href') ?? '')) || [];
  const wanted = address ? 'foreignObject' : tag;
  let element = place.next as Element | null;
  if (element?.nodeType !== Node.ELEMENT_NODE || element.localName !== wanted) {
    const made = document.createElementNS(SVG, wanted);
    // Insert the new element and keep the old one, which may match the next tag.
    place.parent.insertBefore(made, element);
    element = made;
  }
  if (address) {
    attributes.delete('href');
    attributes.delete('preserveAspectRatio');
    showVideoFrame(element, address, Number(time), isPlaying);
  }
  for (const { name } of [...element.attributes]) {
    if (!attributes.has(name)) {
      element.removeAttribute(name);
    }
  }
  for (const [name, value] of attributes) {
    if (element.getAttribute(name) !== value) {
      element.setAttribute(name, value);
    }
  }
  place.next = element.nextSibling;
  return element;
}

function showVideoFrame(frame: Element, address: string, time: number, isPlaying: boolean): void {
  let video = frame.querySelector('video');
  if (!video) {
    video = document.createElement('video');
    Object.assign(video, { muted: true, playsInline: true, preload: 'auto' });
    video.style.cssText = 'display:block;width:100%;height:100%;object-fit:cover';
    frame.replaceChildren(video);
  }
  if (video.getAttribute('src') !== address) {
    video.setAttribute('src', address);
  }
  const late = Math.abs(video.currentTime - time);
  if (isPlaying && video.paused) {
    video.play().catch(() => undefined);
  }
  if (!isPlaying && !video.paused) {
    video.pause();
  }
  if (late > (isPlaying ? 0.4 : 0.05) && !video.seeking) {
    video.currentTime = time;
  }
}
