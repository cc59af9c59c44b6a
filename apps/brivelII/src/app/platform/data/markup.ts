import { externalHosts } from '@common/external-hosts';
import { IonicSafeString } from '@ionic/core/components';
import DOMPurify, { type Config } from 'dompurify';

/** HTML that the app wrote itself, with all inserted values escaped. Create it with the tag `markup`. */
export type Markup = IonicSafeString;

/** Creates HTML for an alert, with escaped values: markup`Send <strong>${name}</strong> a reminder?` */
export function markup(parts: TemplateStringsArray, ...values: (string | number | Markup)[]): Markup {
  const escapedValues = values.map((value) =>
    value instanceof IonicSafeString ? value.value : escapeMarkup(String(value)),
  );
  return new IonicSafeString(String.raw({ raw: parts }, ...escapedValues));
}

const ENTITY_BY_CHARACTER: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};
const CHARACTER_BY_ENTITY = new Map(
  Object.entries(ENTITY_BY_CHARACTER).map(([character, entity]) => [entity, character]),
);

export function escapeMarkup(text: string): string {
  return text.replace(/[&<>"']/g, (character) => ENTITY_BY_CHARACTER[character] as string);
}

/** Reverses `escapeMarkup`. */
export function unescapeMarkup(text: string): string {
  return text.replace(/&(?:amp|lt|gt|quot|#39);/g, (entity) => CHARACTER_BY_ENTITY.get(entity) as string);
}

/** Matches each "<" that somebody typed as a character, as in "3 < 4". The "<" of an HTML tag doesn't match. */
const TYPED_BRACKET = /<(?!!--|\/?(?:b|i|strong|em|br|p|ul|ol|li|span|a|img)(?:\s[^<>]*)?\/?>)/gi;

/** Escapes each "<" that isn't the beginning of an HTML tag. */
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
/** Whether these are the rules for HTML from outside the app. Only these rules forbid tags. */
const isForeignHtml = (config: Config) => !!config.FORBID_TAGS?.length;

/** The CSS properties that are allowed in HTML from outside the app. None of them can cover the app. */
const ALLOWED_STYLES =
  /^(color|background-color|text-(align|decoration).*|font-.*|(max-)?(width|height)|(margin|padding)-.*|list-style-type|vertical-align)$/;

/** Removes the CSS properties that aren't allowed from an attribute `style`. */
function removeForbiddenStyles(attribute: { attrValue: string }): void {
  const { style } = document.createElement('span');
  style.cssText = attribute.attrValue;
  for (const property of Array.from(style)) {
    if (!ALLOWED_STYLES.test(property)) {
      style.removeProperty(property);
    }
  }
  attribute.attrValue = style.cssText;
}

/** Opens links to other websites in a new window, which gets no access to the app. */
function openOtherSitesInNewWindow(link: HTMLAnchorElement): void {
  const leavesApp = link.protocol.startsWith('http') && link.origin !== location.origin;
  if (leavesApp && !link.target) {
    link.target = '_blank';
  }
  if (link.target) {
    link.rel = 'noopener noreferrer';
  }
}

// These functions run for every kind of HTML, because browsers allow only one Trusted Types policy for the sanitiser.
// So they have to check which kind is being cleaned.
DOMPurify.addHook('uponSanitizeAttribute', (_, attribute, config) => {
  if (attribute.attrName === 'style' && isForeignHtml(config)) {
    removeForbiddenStyles(attribute);
  }
});
DOMPurify.addHook('afterSanitizeAttributes', (element, _, config) => {
  if (element instanceof HTMLAnchorElement && isForeignHtml(config)) {
    openOtherSitesInNewWindow(element);
  }
});

/**
 * Cleans HTML that was written by people or comes from the server. Formatting, pictures and links stay, with their
 * classes and `data-` attributes. Scripts, forms and anything that could cover the app are removed.
 */
export function sanitise(text: string): string {
  // Most texts need no cleaning, and the sanitiser is slow.
  const isHarmless = !text.includes('<') || isSimpleHtml(text);
  if (isHarmless) return text;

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
  for (const element of template.content.querySelectorAll('[class]')) {
    const allowedClasses = ALLOWED_MESSAGE_CLASSES.filter((name) => element.classList.contains(name));
    element.className = allowedClasses.join(' ');
  }
  for (const image of template.content.querySelectorAll('img')) {
    if (!isAllowedGif(image)) {
      image.remove();
    }
  }
  for (const link of template.content.querySelectorAll('a')) {
    cleanMessageLink(link);
  }
  return template.innerHTML;
}

/** Whether a picture is a GIF that the app has inserted, and comes from a secure address. */
function isAllowedGif({ className, src }: HTMLImageElement): boolean {
  const isSecure = src.startsWith('https:') || src.startsWith(`${location.origin}/`);
  return className === 'brivelPureImage' && isSecure;
}

function cleanMessageLink(link: HTMLAnchorElement): void {
  const hasKnownProtocol = ['http:', 'https:', 'mailto:', 'tel:'].includes(link.protocol);
  if (link.classList.contains('internalLink')) {
    // The component that shows the message opens links within the app. They need an `href` so that the keyboard can
    // reach them.
    link.setAttribute('href', '#');
  } else if (hasKnownProtocol) {
    link.rel = 'noopener noreferrer';
  } else {
    link.removeAttribute('href');
  }
}

/** Cleans HTML like `sanitise()`, but returns nodes, which can be changed before they are shown. */
export function sanitiseToNodes(text: string): DocumentFragment {
  const template = document.createElement('template');
  template.innerHTML = sanitise(text);
  return template.content;
}

/** The cleaned SVG of icons, by their original SVG. Long lists show the same icons again and again. */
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
const isSimpleSvg = (text: string) => text.length < 10_000 && SIMPLE_SVG.test(text);

/** Cleans HTML that libraries insert into the page, such as the SVG of icons. */
export function sanitiseLibraryHtml(text: string): string {
  const cleanedIcon = cleanedIcons.get(text);
  if (cleanedIcon !== undefined) return cleanedIcon;

  if (isSimpleHtml(text) || isSimpleSvg(text)) return text;

  const cleanedText = DOMPurify.sanitize(text, {
    USE_PROFILES: { html: true, svg: true },
    // Some texts consist of an icon, such as the one for a sent message.
    ADD_TAGS: ['ion-icon'],
    ADD_ATTR: ['target'],
    // Components begin with a style element, which the sanitiser would otherwise remove.
    FORCE_BODY: true,
  });
  if (text.startsWith('<svg') && cleanedIcons.size < MAX_CACHED_ICONS) {
    cleanedIcons.set(text, cleanedText);
  }
  return cleanedText;
}

/**
 * Returns the address of a script or worker if it comes from the app itself or from an external service in the settings,
 * and null otherwise.
 */
function allowedScriptUrl(address: string): string | null {
  const { origin } = new URL(address, location.href);
  const allowedOrigins = [location.origin, ...externalHosts('scripts')];
  return allowedOrigins.includes(origin) ? address : null;
}

interface TrustedTypes {
  createPolicy(name: string, rules: Record<string, (text: string) => string | null>): unknown;
}

// In browsers with Trusted Types, all HTML and all addresses of scripts pass through this policy.
const { trustedTypes } = globalThis as { trustedTypes?: TrustedTypes };
trustedTypes?.createPolicy('default', {
  createHTML: sanitiseLibraryHtml,
  createScriptURL: allowedScriptUrl,
});
