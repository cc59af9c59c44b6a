import { externalHosts } from '@common/external-hosts';
import { IonicSafeString } from '@ionic/core/components';
import DOMPurify, { type Config } from 'dompurify';

/** Markup that the app itself wrote, with every inserted value escaped. Made with the tag `markup`. */
export type Markup = IonicSafeString;

/** For an alert with emphasis: markup`Send <strong>${name}</strong> a reminder?` */
export function markup(parts: TemplateStringsArray, ...values: (string | number | Markup)[]): Markup {
  const texts = values.map((value) =>
    value instanceof IonicSafeString ? value.value : escapeMarkup(String(value)),
  );
  return new IonicSafeString(String.raw({ raw: parts }, ...texts));
}

const signs: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};
const names = new Map(Object.entries(signs).map(([sign, name]) => [name, sign]));

export function escapeMarkup(text: string): string {
  return text.replace(/[&<>"']/g, (sign) => signs[sign] as string);
}

/** The text that `escapeMarkup` was given. */
export function unescapeMarkup(text: string): string {
  return text.replace(/&(?:amp|lt|gt|quot|#39);/g, (name) => names.get(name) as string);
}

/** Markup that texts of people carry. Any other "<" was typed, and means itself. */
const known = /<(?!!--|\/?(?:b|i|strong|em|br|p|ul|ol|li|span|a|img)(?:\s[^<>]*)?\/?>)/gi;

export const escapeTypedBrackets = (text: string) => text.replace(known, '&lt;');

/**
 * Text with emphasis and nothing else. A search marks what it found in every row at each letter, and to clean one takes
 * a hundred times as long as to see that it is clean.
 */
const plainText = /^(?:[^<]|<br>|<(b|strong|i|em|span)(?: class=(?:'[\w -]*'|"[\w -]*"))?>[^<]*<\/\1>)*$/;
const isPlain = (text: string) => text.length < 10_000 && plainText.test(text);

/** For markup from outside: no forms, and nothing that could lie over the app. */
const outside: Config = {
  USE_PROFILES: { html: true },
  ADD_ATTR: ['target'],
  FORBID_TAGS: ['style', 'form', 'input', 'button', 'select', 'textarea', 'option', 'dialog'],
};
const isOutside = (config: Config) => !!config.FORBID_TAGS?.length;

// Formatting that can't lay itself over the app.
const styles =
  /^(color|background-color|text-(align|decoration.*)|font-.*|(max-)?(width|height)|(margin|padding)-.*|list-style-type|vertical-align)$/;

// All share one sanitiser: a second would not be allowed its policy.
DOMPurify.addHook('uponSanitizeAttribute', (_, attribute, config) => {
  if (attribute.attrName !== 'style' || !isOutside(config)) return;
  const { style } = document.createElement('span');
  style.cssText = attribute.attrValue;
  for (const name of Array.from(style)) {
    if (!styles.test(name)) {
      style.removeProperty(name);
    }
  }
  attribute.attrValue = style.cssText;
});
DOMPurify.addHook('afterSanitizeAttributes', (element, _, config) => {
  if (!(element instanceof HTMLAnchorElement) || !isOutside(config)) return;
  const leavesApp = element.protocol.startsWith('http') && element.origin !== location.origin;
  if (leavesApp && !element.target) {
    element.target = '_blank';
  }
  if (element.target) {
    element.rel = 'noopener noreferrer';
  }
});

/**
 * Cleans markup of people or the server. It keeps formatting, pictures and links with their classes and `data-`
 * attributes; scripts, forms and what could cover the app go.
 */
export function sanitise(text: string): string {
  // The sanitiser would say so, too, but only when it has read its rules.
  if (!text.includes('<') || isPlain(text)) return text;
  return DOMPurify.sanitize(text, outside);
}

/** A drawing of plain shapes. */
const icon: Config = {
  ALLOWED_TAGS: ['svg', 'g', 'path', 'circle', 'ellipse', 'rect', 'line', 'polyline', 'polygon'],
  FORBID_ATTR: ['style', 'class', 'id'],
};

/** Cleans the markup of an icon that comes from the server. */
export function sanitiseIcon(text: string): string {
  return DOMPurify.sanitize(text, icon);
}

/** What a chat message may carry, whoever wrote it. */
const message: Config = {
  ALLOWED_TAGS: ['br', 'p', 'b', 'strong', 'i', 'em', 'ul', 'ol', 'li', 'span', 'a', 'img'],
  ALLOWED_ATTR: ['href', 'target', 'class', 'data-link', 'data-href', 'src', 'alt'],
  // What they name is no address: "join:team:5" has no protocol.
  ADD_URI_SAFE_ATTR: ['data-link', 'data-href'],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
};
const messageClasses = ['internalLink', 'supportLink', 'brivelPureImage', 'badge'];

/**
 * Cleans the text of a chat message: emphasis, lists, links and a moving picture stay. What its links of the app's own
 * (`data-link`, `data-href`) may open is for who follows them to check.
 */
export function sanitiseMessage(text: string): string {
  // Nothing in a template loads.
  const template = document.createElement('template');
  template.innerHTML = DOMPurify.sanitize(text, message);
  const nodes = template.content;
  for (const element of nodes.querySelectorAll('[class]')) {
    const known = messageClasses.filter((name) => element.classList.contains(name));
    element.className = known.join(' ');
  }
  for (const image of nodes.querySelectorAll('img')) {
    const isSafe = image.src.startsWith('https:') || image.src.startsWith(`${location.origin}/`);
    const isGif = image.className === 'brivelPureImage' && isSafe;
    if (!isGif) {
      image.remove();
    }
  }
  for (const link of nodes.querySelectorAll('a')) {
    const isKnown = ['http:', 'https:', 'mailto:', 'tel:'].includes(link.protocol);
    // The app's own links are followed by who shows the message, and by the keyboard, too.
    if (link.classList.contains('internalLink')) {
      link.setAttribute('href', '#');
    } else if (!isKnown) {
      link.removeAttribute('href');
    } else {
      link.rel = 'noopener noreferrer';
    }
  }
  return template.innerHTML;
}

/** The same as nodes, to change them before they are shown. */
export function markupNodes(text: string): DocumentFragment {
  const template = document.createElement('template');
  template.innerHTML = sanitise(text);
  return template.content;
}

/** A long list shows the same few icons again and again. Their markup was cleaned once. */
const drawings = new Map<string, string>();
const MOST_DRAWINGS = 500;

/**
 * An icon's drawing and nothing else: plain shapes, with attributes that can do nothing. A page brings dozens, and to
 * clean one takes a hundred times as long as to see that it is clean.
 */
const plainDrawing = new RegExp(
  `^(data:image/svg\\+xml;utf8,)?(</?(svg|g|path|circle|ellipse|rect|line|polyline|polygon)(${[
    `xmlns=(['"])http://www\\.w3\\.org/2000/svg\\5`,
    `(viewBox|class|d|points|transform|width|height|[cr]?[xy][12]?|r|fill|stroke|(fill|stroke)-[a-z]+)=('[^'<>&]*'|"[^"<>&]*")`,
  ]
    .map((attribute) => ` ${attribute}`)
    .join('|')})* ?/?>)+$`,
);

/** What libraries write, such as the drawings of icons. */
export function ownMarkup(text: string): string {
  const known = drawings.get(text);
  if (known !== undefined) return known;
  if (isPlain(text) || (text.length < 10_000 && plainDrawing.test(text))) return text;

  // Components keep their styles in front of all else.
  const clean = DOMPurify.sanitize(text, {
    USE_PROFILES: { html: true, svg: true },
    // An icon in place of a text, as where something was sent.
    ADD_TAGS: ['ion-icon'],
    ADD_ATTR: ['target'],
    FORCE_BODY: true,
  });
  if (text.startsWith('<svg') && drawings.size < MOST_DRAWINGS) {
    drawings.set(text, clean);
  }
  return clean;
}

/** Workers and scripts come from the app's own files, or from an outside service that is set up. */
function knownScript(address: string): string | null {
  const { origin } = new URL(address, location.href);
  return [location.origin, ...externalHosts('scripts')].includes(origin) ? address : null;
}

interface TrustedTypes {
  createPolicy(name: string, rules: Record<string, (text: string) => string | null>): unknown;
}

// With Trusted Types, every string that becomes markup or a script's address passes this policy.
(globalThis as { trustedTypes?: TrustedTypes }).trustedTypes?.createPolicy('default', {
  createHTML: ownMarkup,
  createScriptURL: knownScript,
});
