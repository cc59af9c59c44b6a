import { computed, inject, Service } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { websiteLanguage } from '@common/site-pages';
import type { EventVenue } from '@common/wire/events';
import type { PageTag } from '@common/wire/website';
import { englishTexts, type SiteWord, spanishTexts } from './site-words';

/**
 * Translates texts into the website's language. It depends on the club's country, not on the language of the webmaster.
 */
@Service()
export class SiteLanguageService {
  private readonly language = inject(LanguageService);
  private readonly club = toSignal(inject(ClubService).currentClub);
  private readonly country = computed(() => this.club()?.countryCode?.toUpperCase() || 'GB');

  readonly current = computed(() => websiteLanguage({ countryCode: this.country() }));
  readonly locale = computed(() => `${this.current()}-${this.country()}`);

  /** Translates a text of the website, and replaces placeholders such as "{name}" with the values. */
  translate(text: SiteWord, values: Record<string, string | number> = {}): string {
    const isSpanish = this.current() === 'es';
    const translatedText = isSpanish ? spanishTexts[text] : (englishTexts[text] ?? text);
    return translatedText.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
      String(values[name] ?? placeholder),
    );
  }

  /** The text of a link to write to a member. The name is left out if the member doesn't want to be named. */
  readonly messageLinkText = (name?: string): string =>
    name ? this.translate('Message {name}', { name }) : this.translate('Write a message');

  /** Translates a text from the app's data, such as a weekday. Unknown texts are returned unchanged. */
  translateIfKnown(text: string): string {
    const isKnown = Object.hasOwn(spanishTexts, text);
    return isKnown ? this.translate(text as SiteWord) : text;
  }

  /** The title of a tag. The app's own tags, such as "Match Report", are translated, but not the names of teams. */
  readonly tagTitle = ({ type, tagTitle }: Pick<PageTag, 'type' | 'tagTitle'>): string =>
    type === 'label' ? this.translateIfKnown(tagTitle) : tagTitle;

  /** The town and postcode in the usual order of the country, such as "Saltmarsh SM1 2AB" or "28001 Madrid". */
  townAndPostcode({
    city,
    state,
    postCode,
  }: Partial<Pick<EventVenue, 'city' | 'state' | 'postCode'>>): string {
    const isSpanish = this.current() === 'es';
    const parts = isSpanish ? [postCode, city, state] : [city, state, postCode];
    return parts.filter(Boolean).join(' ');
  }

  /** Services such as `DateTimeService` get this class in place of `LanguageService`, and call this method. */
  text(keyOrText: string, values?: Record<string, unknown>): string {
    return this.language.text(keyOrText, values);
  }
}
