/** The place at which the next node of the drawing belongs. */
interface Position {
  parent: Element;
  nextNode: Node | null;
}

const SVG = 'http://www.w3.org/2000/svg';
/** A tag of the drawing with its attributes, or the text between two tags. */
const tagOrText = /<(\/?)([\w]+)((?: [\w:-]+="[^"]*")*)(\/?)>|([^<]+)/g;
const htmlEntities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" };
const decodeEntities = (text: string) =>
  text.replace(/&([\w#]+);/g, (entity, name: string) => htmlEntities[name] ?? entity);

/** In a drawing, a video is an image whose address ends with a time in seconds. */
const videoAddressPattern = /^(.+)#t=([\d.]+)$/;

/**
 * Displays a drawing of the app's own templates. Only the differences to the previous drawing are changed, so that
 * pictures don't reload and thirty frames a second are possible on a phone. Text is never parsed as HTML.
 */
export function showDrawing(host: Element, svg: string, isPlaying = false): void {
  // The position in each element that is still open. The innermost one comes last.
  const openPositions: Position[] = [{ parent: host, nextNode: host.firstChild }];
  for (const [, isEndTag, tag, attributes = '', isSelfClosing, text] of svg.matchAll(tagOrText)) {
    const position = openPositions.at(-1);
    if (!position) return;

    if (text) {
      updateText(position, decodeEntities(text));
    } else if (isEndTag) {
      removeWithFollowing(position.nextNode);
      openPositions.pop();
    } else if (tag) {
      const element = updateElement(position, tag, attributes, isPlaying);
      if (!isSelfClosing) {
        openPositions.push({ parent: element, nextNode: element.firstChild });
      } else if (tag !== 'image') {
        removeWithFollowing(element.firstChild);
      }
    }
  }
  removeWithFollowing(openPositions[0]?.nextNode ?? null);
}

/** Shows a text at this position. An existing text is reused. */
function updateText(position: Position, text: string): void {
  const existingNode = position.nextNode;
  if (existingNode?.nodeType !== Node.TEXT_NODE) {
    position.parent.insertBefore(document.createTextNode(text), existingNode);
    return;
  }
  if (existingNode.nodeValue !== text) {
    existingNode.nodeValue = text;
  }
  position.nextNode = existingNode.nextSibling;
}

/** Removes a node and all nodes that follow it. */
function removeWithFollowing(firstNode: Node | null): void {
  let node = firstNode;
  while (node) {
    const followingNode = node.nextSibling;
    node.parentNode?.removeChild(node);
    node = followingNode;
  }
}

/** Shows an element at this position and returns it. An existing element of the same kind is reused. */
function updateElement(position: Position, tag: string, attributeText: string, isPlaying: boolean): Element {
  const attributes = parseAttributes(attributeText);
  const video = tag === 'image' ? videoAddressPattern.exec(attributes.get('href') ?? '') : null;
  const element = findOrCreateElement(position, video ? 'foreignObject' : tag);
  if (video) {
    const [, videoUrl = '', time] = video;
    attributes.delete('href');
    attributes.delete('preserveAspectRatio');
    showVideoFrame(element, videoUrl, Number(time), isPlaying);
  }
  updateAttributes(element, attributes);
  position.nextNode = element.nextSibling;
  return element;
}

function parseAttributes(attributeText: string): Map<string, string> {
  const attributes = new Map<string, string>();
  for (const [, name = '', value = ''] of attributeText.matchAll(/ ([\w:-]+)="([^"]*)"/g)) {
    attributes.set(name, decodeEntities(value));
  }
  return attributes;
}

function findOrCreateElement({ parent, nextNode }: Position, tag: string): Element {
  const existingElement = nextNode as Element | null;
  if (existingElement?.nodeType === Node.ELEMENT_NODE && existingElement.localName === tag) {
    return existingElement;
  }
  // Insert the new element and keep the old one, which may match the next tag.
  return parent.insertBefore(document.createElementNS(SVG, tag), existingElement);
}

function updateAttributes(element: Element, attributes: ReadonlyMap<string, string>): void {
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
}

/** Shows a video at this time. While it is playing, it may differ a little, because jumps would be visible. */
function showVideoFrame(frame: Element, videoUrl: string, time: number, isPlaying: boolean): void {
  const video = frame.querySelector('video') ?? createVideo(frame);
  if (video.getAttribute('src') !== videoUrl) {
    video.setAttribute('src', videoUrl);
  }
  const difference = Math.abs(video.currentTime - time);
  if (isPlaying && video.paused) {
    video.play().catch(() => undefined);
  }
  if (!isPlaying && !video.paused) {
    video.pause();
  }
  const toleranceSeconds = isPlaying ? 0.4 : 0.05;
  if (difference > toleranceSeconds && !video.seeking) {
    video.currentTime = time;
  }
}

function createVideo(frame: Element): HTMLVideoElement {
  const video = document.createElement('video');
  Object.assign(video, { muted: true, playsInline: true, preload: 'auto' });
  video.style.cssText = 'display:block;width:100%;height:100%;object-fit:cover';
  frame.replaceChildren(video);
  return video;
}
