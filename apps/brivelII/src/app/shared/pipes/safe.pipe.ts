import { inject, Pipe, type PipeTransform, SecurityContext } from '@angular/core';
import { DomSanitizer, type SafeHtml, type SafeResourceUrl } from '@angular/platform-browser';
import { type Markup, sanitise, sanitiseIcon, sanitiseMessage } from '@app/platform/data/markup';
import { parseUrl } from '@common/parse-url';
import { IonicSafeString } from '@ionic/core/components';

/**
 * Lets checked text into a place that Angular guards: `[innerHTML]="message | safe: 'html'"` for markup of people or
 * the server, `'own'` for what was made with the tag `markup`, `'icon'` for drawings, `'message'` for what people write in chats, `[src]="film | safe: 'resourceUrl'"` for a frame or player.
 * `'frame'` keeps a whole page as it is, styles too: only for the `srcdoc` of a frame whose `sandbox` is empty.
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
        return this.sanitizer.bypassSecurityTrustResourceUrl(embeddable(text));
      case 'url':
        return this.sanitizer.sanitize(SecurityContext.URL, text) ?? '';
      case 'style':
        return this.sanitizer.sanitize(SecurityContext.STYLE, text) ?? '';
      case 'script':
        // Angular refuses text here; only a constant of the app's own could pass.
        return this.sanitizer.sanitize(SecurityContext.SCRIPT, text) ?? '';
      default:
        throw new Error(`Invalid safe type specified: ${kind}`);
    }
  }
}

function embeddable(address: string): string {
  const { protocol = '', origin, href = '' } = parseUrl(address, location.href) ?? {};
  return ['https:', 'blob:'].includes(protocol) || origin === location.origin ? href : 'about:blank';
}
