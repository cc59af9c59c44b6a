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

/** Within an English title. */
const smallWords = new Set(
  'a an and as at but by for from in nor of off on or the to v via vs with'.split(' '),
);

/** They are no words, also where all of a title is in capitals. */
const abbreviations = new Set('AFC AGM BBQ CC DBS EGM FA FC GB HC PE RFC TV UK USA VIP'.split(' '));

/** "FC", "DBS" or "McLean", but not "LATEST", which somebody only wanted to be seen. */
const hasOwnCapitals = (word: string) =>
  /.\p{Lu}/u.test(word) && (word.length < 5 || word !== word.toUpperCase());

/** Small functions that many screens share. */
@Injectable({ providedIn: 'root' })
export class GeneralUtilsService {
  private readonly language = inject(LanguageService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly homeCalReload = new Subject<boolean>();

  readonly getInitials = initials;
  readonly encode4HTML = escapeMarkup;

  /** The members who keep the books of a section. The address book fills it in. */
  sectionTreasurers: ReadonlySet<number> = new Set();

  /** Hides an id from a glance at a link. Twice is the text itself. */
  reverseString(text: string): string {
    return [...text].reverse().join('');
  }

  /** The club's folder among the files of the websites. */
  getDirectoryFromId(dravoVoucherId: number): string {
    return `/${dravoVoucherId}`;
  }

  /**
   * "Under 12 Otters and Friends" from "under 12 OTTERS AND friends". In other languages than English only the first
   * letter of a title is a capital.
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

  /** "playCricketLeague" from "Play cricket league". */
  camelize(text: string): string {
    const [first = '', ...others] = text.match(/[\p{L}\p{N}]+/gu) ?? [];
    const capital = (word: string) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase();
    return first.toLowerCase() + others.map(capital).join('');
  }

  /** "badge (1)", then "badge (2)". */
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

  /** "Under 12 Otters & Men's 1sts". Socials name nobody when many are asked. */
  getTeamsSentence(contactLabels: Pick<ContactLabel, 'name'>[], eventType: string): string {
    const names = contactLabels.map(({ name }) => name);
    if (eventType === 'Social' && names.length > 3) return '';
    return new Intl.ListFormat(this.language.locale(), { type: 'conjunction' }).format(names);
  }

  /** Who is asked to an event: its teams, or everyone. Empty for a social with too many to name. */
  invitedSentence(event: EventFixture, labels: readonly ContactLabel[]): string {
    if (this.isForAll(event, labels)) return this.language.text('event.everyone');
    return this.getTeamsSentence(calcEvContactLabels(event, labels), event.eventType);
  }

  /** Whether the whole club is invited: all its sections, and the new members, who are in no section yet. */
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

  /** What reads on the colour: "#333" or white. */
  getTextColor(colour: string): string {
    return contrastingTextColour(colour);
  }

  /** The parameters of every level of the route. */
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

  /** Asks home to load its events again. */
  refreshHome(): void {
    this.homeCalReload.next(true);
  }

  getHomeCalReload(): Observable<boolean> {
    return this.homeCalReload;
  }
}
