import { inject, Pipe, type PipeTransform, SecurityContext } from '@angular/core';
import { DomSanitizer, type SafeHtml, type SafeResourceUrl } from '@angular/platform-browser';
import { type Markup, sanitise, sanitiseIcon, sanitiseMessage } from '@app/platform/data/markup';
import { parseUrl } from '@common/parse-url';
import { IonicSafeString } from '@ionic/core/components';

/**
 * Cleans a value and marks it as safe for Angular:
 * - `[innerHTML]="message | safe: 'html'"` for HTML from people or the server
 * - `'own'` for HTML that was created with the tag `markup`
 * - `'icon'` for SVG icons
 * - `'message'` for messages in chats
 * - `[src]="film | safe: 'resourceUrl'"` for the address of a frame or video player
 * - `'frame'` for a whole page with its styles. It isn't cleaned, so only use it for the `srcdoc` of a frame with an
 * empty `sandbox`.
 */
@Pipe({ name: 'safe' })
export class SafePipe implements PipeTransform {
  private readonly sanitizer = inject(DomSanitizer);

  transform(value: string | null | undefined, kind: 'html' | 'icon' | 'message' | 'frame'): SafeHtml;
  transform(value: Markup, kind: 'own'): SafeHtml;
  transform(value: string | null | undefined, kind: 'resourceUrl'): SafeResourceUrl;
  transform(value: string | null | undefined, kind: 'url' | 'style' | 'script'): string;
  transform(value: string | Markup | null | undefined, kind: string): SafeHtml | string {
    if (value instanceof IonicSafeString) return this.sanitizer.bypassSecurityTrustHtml(value.value);
    const text = value ?? '';
    switch (kind) {
      case 'html':
        return this.sanitizer.bypassSecurityTrustHtml(sanitise(text));
      case 'icon':
        return this.sanitizer.bypassSecurityTrustHtml(sanitiseIcon(text));
      case 'message':
        return this.sanitizer.bypassSecurityTrustHtml(sanitiseMessage(text));
      case 'frame':
        return this.sanitizer.bypassSecurityTrustHtml(text);
      case 'resourceUrl':
        return this.sanitizer.bypassSecurityTrustResourceUrl(toEmbeddableUrl(text));
      case 'url':
        return this.sanitizer.sanitize(SecurityContext.URL, text) ?? '';
      case 'style':
        return this.sanitizer.sanitize(SecurityContext.STYLE, text) ?? '';
      case 'script':
        // Angular throws an error for every text here that wasn't marked as safe.
        return this.sanitizer.sanitize(SecurityContext.SCRIPT, text) ?? '';
      default:
        throw new Error(`Invalid safe type specified: ${kind}`);
    }
  }
}

/** Returns an empty page in place of an address that isn't safe in a frame. */
function toEmbeddableUrl(address: string): string {
  const { protocol = '', origin, href = '' } = parseUrl(address, location.href) ?? {};
  const hasSafeProtocol = ['https:', 'blob:'].includes(protocol);
  const isOwnPage = origin === location.origin;
  return hasSafeProtocol || isOwnPage ? href : 'about:blank';
}
