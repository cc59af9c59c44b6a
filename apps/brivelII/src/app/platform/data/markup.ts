import { externalHosts } from '@common/external-hosts';
import { IonicSafeString } from '@ionic/core/components';
import DOMPurify, { type Config } from 'dompurify';

/** HTML that the app wrote itself, with all inserted values escaped. Create it with the tag `markup`. */
export type Markup = IonicSafeString;

/** Creates HTML for an alert, with escaped values: markup`Send <strong>${name}</strong> a reminder?` */
export function markup(parts: TemplateStringsArray, ...values: (string | number | Markup)[]): Markup {
  const texts = values.map((value) =>
    value instanceof IonicSafeString ? value.value : escapeMarkup(String(value)),
  );
  return new IonicSafeString(String.raw({ raw: parts }, ...texts));
}

const ENTITY_BY_CHARACTER: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};
const CHARACTER_BY_ENTITY = new Map(Object.entries(ENTITY_BY_CHARACTER).map(([sign, name]) => [name, sign]));

export function escapeMarkup(text: string): string {
  return text.replace(/[&<>"']/g, (sign) => ENTITY_BY_CHARACTER[sign] as string);
}

/** Reverses `escapeMarkup`. */
export function unescapeMarkup(text: string): string {
  return text.replace(/&(?:amp|lt|gt|quot|#39);/g, (name) => CHARACTER_BY_ENTITY.get(name) as string);
}

/** Matches each "<" that doesn't begin an HTML tag as it occurs in members' texts. Somebody typed it as a character. */
const TYPED_BRACKET = /<(?!!--|\/?(?:b|i|strong|em|br|p|ul|ol|li|span|a|img)(?:\s[^<>]*)?\/?>)/gi;

export const escapeTypedBrackets = (text: string) => text.replace(TYPED_BRACKET, '&lt;');

/**
 * Matches text with bold or highlighted words, but no other HTML. Search results consist of such text. This check is a
 * hundred times faster than the sanitiser.
 */
const SIMPLE_HTML = /^(?:[^<]|<br>|<(b|strong|i|em|span)(?: class=(?:'[\w -]*'|"[\w -]*"))?>[^<]*<\/\1>)*$/;
const isSimpleHtml = (text: string) => text.length < 10_000 && SIMPLE_HTML.test(text);

/** The rules for HTML from outside the app: no forms, and nothing that could cover the app. */
const FOREIGN_HTML_RULES: Config = {
  USE_PROFILES: { html: true },
  ADD_ATTR: ['target'],
  FORBID_TAGS: ['style', 'form', 'input', 'button', 'select', 'textarea', 'option', 'dialog'],
};
const isForeignHtml = (config: Config) => !!config.FORBID_TAGS?.length;

// The CSS properties that are allowed in such HTML. None of them can cover the app.
const ALLOWED_STYLES =
  /^(color|background-color|text-(align|decoration.*)|font-.*|(max-)?(width|height)|(margin|padding)-.*|list-style-type|vertical-align)$/;

// All functions here share one sanitiser, because the browser allows only one Trusted Types policy for it.
DOMPurify.addHook('uponSanitizeAttribute', (_, attribute, config) => {
  if (attribute.attrName !== 'style' || !isForeignHtml(config)) return;
  const { style } = document.createElement('span');
  style.cssText = attribute.attrValue;
  for (const name of Array.from(style)) {
    if (!ALLOWED_STYLES.test(name)) {
      style.removeProperty(name);
    }
  }
  attribute.attrValue = style.cssText;
});
DOMPurify.addHook('afterSanitizeAttributes', (element, _, config) => {
  if (!(element instanceof HTMLAnchorElement) || !isForeignHtml(config)) return;
  const leavesApp = element.protocol.startsWith('http') && element.origin !== location.origin;
  if (leavesApp && !element.target) {
    element.target = '_blank';
  }
  if (element.target) {
    element.rel = 'noopener noreferrer';
  }
});

/**
 * Cleans HTML that was written by people or comes from the server. Formatting, pictures and links stay, with their
 * classes and `data-` attributes. Scripts, forms and anything that could cover the app are removed.
 */
export function sanitise(text: string): string {
  // This check avoids the sanitiser for most texts, because it is slow.
  if (!text.includes('<') || isSimpleHtml(text)) return text;
  return DOMPurify.sanitize(text, FOREIGN_HTML_RULES);
}

/** The rules for icons: only simple SVG shapes. */
const ICON_RULES: Config = {
  ALLOWED_TAGS: ['svg', 'g', 'path', 'circle', 'ellipse', 'rect', 'line', 'polyline', 'polygon'],
  FORBID_ATTR: ['style', 'class', 'id'],
};

/** Cleans the SVG of an icon from the server. */
export function sanitiseIcon(text: string): string {
  return DOMPurify.sanitize(text, ICON_RULES);
}

/** The rules for chat messages. */
const MESSAGE_RULES: Config = {
  ALLOWED_TAGS: ['br', 'p', 'b', 'strong', 'i', 'em', 'ul', 'ol', 'li', 'span', 'a', 'img'],
  ALLOWED_ATTR: ['href', 'target', 'class', 'data-link', 'data-href', 'src', 'alt'],
  // These attributes don't contain URLs, but values such as "join:team:5", which the sanitiser would take for an
  // unknown protocol.
  ADD_URI_SAFE_ATTR: ['data-link', 'data-href'],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
};
const ALLOWED_MESSAGE_CLASSES = ['internalLink', 'supportLink', 'brivelPureImage', 'badge'];

/**
 * Cleans the HTML of a chat message. Bold text, lists, links and GIFs stay. Links within the app (`data-link`,
 * `data-href`) aren't checked here, but by the code that opens them.
 */
export function sanitiseMessage(text: string): string {
  // Pictures in a template element aren't loaded.
  const template = document.createElement('template');
  template.innerHTML = DOMPurify.sanitize(text, MESSAGE_RULES);
  const nodes = template.content;
  for (const element of nodes.querySelectorAll('[class]')) {
    const known = ALLOWED_MESSAGE_CLASSES.filter((name) => element.classList.contains(name));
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
    // The component that shows the message opens links within the app. They need an `href` so that the keyboard can
    // reach them.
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

/** Cleans HTML like `sanitise()`, but returns nodes, which can be changed before they are shown. */
export function sanitiseToNodes(text: string): DocumentFragment {
  const template = document.createElement('template');
  template.innerHTML = sanitise(text);
  return template.content;
}

/** A cache of cleaned icons, because long lists show the same few again and again. */
const cleanedIcons = new Map<string, string>();
const MAX_CACHED_ICONS = 500;

/**
 * Matches an SVG that has only simple shapes and harmless attributes. A page has dozens of icons, and this check is a
 * hundred times faster than the sanitiser.
 */
const SIMPLE_SVG = new RegExp(
  `^(data:image/svg\\+xml;utf8,)?(</?(svg|g|path|circle|ellipse|rect|line|polyline|polygon)(${[
    `xmlns=(['"])http://www\\.w3\\.org/2000/svg\\5`,
    `(viewBox|class|d|points|transform|width|height|[cr]?[xy][12]?|r|fill|stroke|(fill|stroke)-[a-z]+)=('[^'<>&]*'|"[^"<>&]*")`,
  ]
    .map((attribute) => ` ${attribute}`)
    .join('|')})* ?/?>)+$`,
);

/** Cleans HTML that libraries insert into the page, such as the SVG of icons. */
export function sanitiseLibraryHtml(text: string): string {
  const known = cleanedIcons.get(text);
  if (known !== undefined) return known;
  if (isSimpleHtml(text) || (text.length < 10_000 && SIMPLE_SVG.test(text))) return text;

  // Without `FORCE_BODY`, the sanitiser would remove a style element at the beginning, where components have theirs.
  const clean = DOMPurify.sanitize(text, {
    USE_PROFILES: { html: true, svg: true },
    // Some texts consist of an icon, such as the one for a sent message.
    ADD_TAGS: ['ion-icon'],
    ADD_ATTR: ['target'],
    FORCE_BODY: true,
  });
  if (text.startsWith('<svg') && cleanedIcons.size < MAX_CACHED_ICONS) {
    cleanedIcons.set(text, clean);
  }
  return clean;
}

/** Allows scripts and workers only from the app itself and from the external services in the settings. */
function allowedScriptUrl(address: string): string | null {
  const { origin } = new URL(address, location.href);
  return [location.origin, ...externalHosts('scripts')].includes(origin) ? address : null;
}

interface TrustedTypes {
  createPolicy(name: string, rules: Record<string, (text: string) => string | null>): unknown;
}

// In browsers with Trusted Types, all HTML and all script addresses pass through this policy.
(globalThis as { trustedTypes?: TrustedTypes }).trustedTypes?.createPolicy('default', {
  createHTML: sanitiseLibraryHtml,
  createScriptURL: allowedScriptUrl,
});
