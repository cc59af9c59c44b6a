import { outsideHosts } from '@common/outside-hosts';
import { IonicSafeString } from '@ionic/angular';
import DOMPurify from 'dompurify';

/** Markup that the app itself wrote, with every inserted value escaped. Made with the tag `markup`. */
export type Markup = IonicSafeString;

/** For an alert with emphasis: markup`Send <strong>${name}</strong> a reminder?` */
export function markup(parts: TemplateStringsArray, ...values: (string | number | Markup)[]): Markup {
  const texts = values.map((value) =>
    value instanceof IonicSafeString ? value.value : escapeMarkup(String(value)),
  );
  return new IonicSafeString(String.raw({ raw: parts }, ...texts));
}

export function escapeMarkup(text: string): string {
  const names: Record<string, string> = {
    '&': '&amp;',
    '<': '&lt;',
    '>': '&gt;',
    '"': '&quot;',
    "'": '&#39;',
  };
  return text.replace(/[&<>"']/g, (sign) => names[sign] as string);
}

/** The only door for markup that isn't the app's own template. */
export function sanitise(text: string): string {
  return DOMPurify.sanitize(text, { USE_PROFILES: { html: true, svg: true } });
}

/** Workers and scripts come from the app's own files, or from an outside service that is set up. */
function knownScript(address: string): string | null {
  const { origin } = new URL(address, location.href);
  return [location.origin, ...outsideHosts('scripts')].includes(origin) ? address : null;
}

interface TrustedTypes {
  createPolicy(name: string, rules: Record<string, (text: string) => string | null>): unknown;
}

// With Trusted Types, every string that becomes markup or a script's address passes this policy.
(globalThis as { trustedTypes?: TrustedTypes }).trustedTypes?.createPolicy('default', {
  createHTML: sanitise,
  createScriptURL: knownScript,
});
