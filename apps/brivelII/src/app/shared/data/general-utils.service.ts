import { inject, Injectable } from '@angular/core';
import type { ActivatedRouteSnapshot } from '@angular/router';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { contrastingTextColour } from '@common/colours';
import { calcEvContactLabels, hasAllSections, isNewMemberGroup } from '@common/events';
import { labelsById, withDescendantLabels } from '@common/members';
import { OTHER_SPORT, sports } from '@common/sports';
import { wait } from '@common/wait';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { type Observable, Subject } from 'rxjs';
import { initials } from './person';

/** Words that begin with a small letter within an English title. */
const smallWords = new Set(
  'a an and as at but by for from in nor of off on or the to v via vs with'.split(' '),
);

/** Abbreviations that stay in capitals. */
const abbreviations = new Set('AFC AGM BBQ CC DBS EGM FA FC GB HC PE RFC TV UK USA VIP'.split(' '));

/** Whether a word should keep its capitals, such as "FC", "DBS" or "McLean". Long words such as "LATEST" shouldn't. */
const hasOwnCapitals = (word: string) =>
  /.\p{Lu}/u.test(word) && (word.length < 5 || word !== word.toUpperCase());

/** Small functions that many pages need. */
@Injectable({ providedIn: 'root' })
export class GeneralUtilsService {
  private readonly language = inject(LanguageService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly homeCalReload = new Subject<boolean>();

  readonly getInitials = initials;
  readonly encode4HTML = escapeMarkup;

  /** The ids of all treasurers of sections. The address book sets them. */
  sectionTreasurers: ReadonlySet<number> = new Set();

  /** Reverses a text, so that ids in links are less obvious. Reversing it again restores it. */
  reverseString(text: string): string {
    return [...text].reverse().join('');
  }

  /** The path of the club's folder among the files of all websites. */
  getDirectoryFromId(dravoVoucherId: number): string {
    return `/${dravoVoucherId}`;
  }

  /**
   * Capitalises a title, such as "Under 12 Otters and Friends" instead of "under 12 OTTERS AND friends". In other
   * languages than English, only the first letter becomes a capital.
   */
  toTitleCase(text: string): string {
    if (this.language.current() !== 'en') {
      const lower = (word: string) => (abbreviations.has(word) ? word : word.toLowerCase());
      const plain = this.isUpperCase(text) ? text.replace(/\p{L}+/gu, lower) : text;
      return plain.replace(/\p{L}/u, (letter) => letter.toUpperCase());
    }
    const all = text.toLowerCase();
    const isUpperCase = this.isUpperCase(text);
    return all.replace(
      /(^|[\s\-/(])(\p{L}[\p{L}'’]*)/gu,
      (found: string, before: string, word: string, at: number) => {
        const isFirst = !/[^:.!?–—\s][ \t]*$/.test(all.slice(0, at));
        const isLast = !all.slice(at + found.length).trim();
        const staysSmall = smallWords.has(word) && !isFirst && !isLast;
        const given = text.slice(at + before.length, at + found.length);
        if (abbreviations.has(given) || (!isUpperCase && !smallWords.has(word) && hasOwnCapitals(given))) {
          return before + given;
        }
        return staysSmall ? found : before + word.charAt(0).toUpperCase() + word.slice(1);
      },
    );
  }

  isUpperCase(text: string): boolean {
    return text === text.toUpperCase();
  }

  /** Changes "Play cricket league" to "playCricketLeague". */
  camelize(text: string): string {
    const [first = '', ...others] = text.match(/[\p{L}\p{N}]+/gu) ?? [];
    const capital = (word: string) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase();
    return first.toLowerCase() + others.map(capital).join('');
  }

  /** Changes "badge" to "badge (1)", and "badge (1)" to "badge (2)". */
  incrementFilename(name: string): string {
    const [, stem = name, count] = /^(.*?) ?\((\d+)\)$/.exec(name) ?? [];
    return `${stem} (${Number(count ?? 0) + 1})`;
  }

  getSportNameFromSportCodeId(sportCodeId: number): string {
    return sports[sportCodeId] ?? sports[OTHER_SPORT] ?? '';
  }

  isSectionTreasurer(userAccountId: number): boolean {
    return this.sectionTreasurers.has(userAccountId);
  }

  /**
   * Lists the names of teams, such as "Under 12 Otters & Men's 1sts". Returns an empty text for a social event with
   * more than three teams.
   */
  getTeamsSentence(contactLabels: Pick<ContactLabel, 'name'>[], eventType: string): string {
    const names = contactLabels.map(({ name }) => name);
    if (eventType === 'Social' && names.length > 3) return '';
    return new Intl.ListFormat(this.language.locale(), { type: 'conjunction' }).format(names);
  }

  /**
   * Names the teams that are invited to an event, or "everyone". Returns an empty text for a social event with more
   * than three teams.
   */
  invitedSentence(event: EventFixture, labels: readonly ContactLabel[]): string {
    if (this.isForAll(event, labels)) return this.language.text('event.everyone');
    return this.getTeamsSentence(calcEvContactLabels(event, labels), event.eventType);
  }

  /** Whether the whole club is invited. This includes the group of new members, who aren't in any section yet. */
  isForAll(
    { contactLabelIds }: Pick<EventFixture, 'contactLabelIds'>,
    labels: readonly ContactLabel[],
  ): boolean {
    const invited = withDescendantLabels(contactLabelIds, labelsById(labels));
    return (
      hasAllSections(contactLabelIds, labels) &&
      labels.filter(isNewMemberGroup).every(({ contactLabelId }) => invited.has(contactLabelId))
    );
  }

  /** Returns the text colour for this background, which is "#333" or white. */
  getTextColor(colour: string): string {
    return contrastingTextColour(colour);
  }

  /** Returns the parameters of a route and all of its child routes. */
  collectParams(root: ActivatedRouteSnapshot): Record<string, string> {
    return Object.assign({}, root.params, ...root.children.map((child) => this.collectParams(child)));
  }

  openTab(url: string): void {
    this.browser.sysAppOpenUrl(url);
  }

  clone<T>(value: T): T {
    return structuredClone(value);
  }

  delay(milliseconds: number): Promise<void> {
    return wait(milliseconds);
  }

  /** Tells the home page to load its events again. */
  refreshHome(): void {
    this.homeCalReload.next(true);
  }

  getHomeCalReload(): Observable<boolean> {
    return this.homeCalReload;
  }
}
