import { computed, inject, Injectable } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { websiteLanguage } from '@common/site-pages';
import type { EventVenue } from '@common/wire/events';
import type { PageTag } from '@common/wire/website';
import { english, type SiteWord, spanish } from './site-words';

/** The published pages speak the language of the club's country, whoever draws them. */
@Injectable({ providedIn: 'root' })
export class SiteLanguageService {
  private readonly language = inject(LanguageService);
  private readonly club = toSignal(inject(ClubService).currentClub);
  private readonly country = computed(() => this.club()?.countryCode?.toUpperCase() || 'GB');

  readonly current = computed(() => websiteLanguage({ countryCode: this.country() }));
  readonly locale = computed(() => `${this.current()}-${this.country()}`);

  word(text: SiteWord, values: Record<string, string | number> = {}): string {
    const translated = this.current() === 'es' ? spanish[text] : (english[text] ?? text);
    return translated.replace(/\{(\w+)\}/g, (whole, name: string) => String(values[name] ?? whole));
  }

  /** What a link says that writes to a member; without a name to one who doesn't want to be named. */
  readonly messageTo = (name?: string): string =>
    name ? this.word('Message {name}', { name }) : this.word('Write a message');

  /** The same for a text of the app's data, such as a day of the week; others come back as they are. */
  wordFor(text: string): string {
    return Object.hasOwn(spanish, text) ? this.word(text as SiteWord) : text;
  }

  /** "Match Report" is a word of the app; a team's name is its own. */
  readonly tagTitle = ({ type, tagTitle }: Pick<PageTag, 'type' | 'tagTitle'>): string =>
    type === 'label' ? this.wordFor(tagTitle) : tagTitle;

  /** "Saltmarsh SM1 2AB", or "28001 Madrid": where the postcode stands. */
  town({ city, state, postCode }: Partial<Pick<EventVenue, 'city' | 'state' | 'postCode'>>): string {
    const parts = this.current() === 'es' ? [postCode, city, state] : [city, state, postCode];
    return parts.filter(Boolean).join(' ');
  }

  /** What other services of the app say. */
  text(keyOrText: string, values?: Record<string, unknown>): string {
    return this.language.text(keyOrText, values);
  }
}
