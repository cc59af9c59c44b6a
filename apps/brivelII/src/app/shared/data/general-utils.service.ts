import { inject, Service } from '@angular/core';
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
const lowercaseTitleWords = new Set(
  'a an and as at but by for from in nor of off on or the to v via vs with'.split(' '),
);

/** Abbreviations that stay in capitals. */
const abbreviations = new Set('AFC AGM BBQ CC DBS EGM FA FC GB HC PE RFC TV UK USA VIP'.split(' '));

/** Whether a word should keep its capitals, such as "FC", "DBS" or "McLean". Long words such as "LATEST" shouldn't. */
const keepsItsCapitals = (word: string) => {
  const hasInnerCapital = /.\p{Lu}/u.test(word);
  const isShort = word.length < 5;
  const isAllCapitals = word === word.toUpperCase();
  return hasInnerCapital && (isShort || !isAllCapitals);
};

/** Small functions that many pages need. */
@Service()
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
    const isEnglish = this.language.current() === 'en';
    return isEnglish ? this.capitaliseEnglishTitle(text) : this.capitaliseFirstLetter(text);
  }

  private capitaliseFirstLetter(text: string): string {
    const toLowerCase = (word: string) => (abbreviations.has(word) ? word : word.toLowerCase());
    const sentence = this.isUpperCase(text) ? text.replace(/\p{L}+/gu, toLowerCase) : text;
    return sentence.replace(/\p{L}/u, (letter) => letter.toUpperCase());
  }

  private capitaliseEnglishTitle(text: string): string {
    const lowerCaseText = text.toLowerCase();
    const isAllCapitals = this.isUpperCase(text);
    const capitaliseWord = (match: string, separator: string, word: string, index: number) => {
      const end = index + match.length;
      const originalWord = text.slice(index + separator.length, end);
      const isSmallWord = lowercaseTitleWords.has(word);
      const isAbbreviation = abbreviations.has(originalWord);
      const isSpecialName = !isAllCapitals && !isSmallWord && keepsItsCapitals(originalWord);
      if (isAbbreviation || isSpecialName) return separator + originalWord;

      // The first word of a title may also follow a colon or the end of a sentence.
      const isFirst = !/[^:.!?–—\s][ \t]*$/.test(lowerCaseText.slice(0, index));
      const isLast = !lowerCaseText.slice(end).trim();
      if (isSmallWord && !isFirst && !isLast) return match;
      return separator + word.charAt(0).toUpperCase() + word.slice(1);
    };
    return lowerCaseText.replace(/(^|[\s\-/(])(\p{L}[\p{L}'’]*)/gu, capitaliseWord);
  }

  isUpperCase(text: string): boolean {
    return text === text.toUpperCase();
  }

  /** Changes "Play cricket league" to "playCricketLeague". */
  camelize(text: string): string {
    const [firstWord = '', ...otherWords] = text.match(/[\p{L}\p{N}]+/gu) ?? [];
    const capitalise = (word: string) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase();
    return firstWord.toLowerCase() + otherWords.map(capitalise).join('');
  }

  /** Changes "badge" to "badge (1)", and "badge (1)" to "badge (2)". */
  incrementFilename(name: string): string {
    const [, baseName = name, number = '0'] = /^(.*?) ?\((\d+)\)$/.exec(name) ?? [];
    return `${baseName} (${Number(number) + 1})`;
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
    // Most events have one team, and creating the formatter takes long on a slow phone.
    if (names.length === 1) return names[0]!;
    return new Intl.ListFormat(this.language.locale(), { type: 'conjunction' }).format(names);
  }

  /**
   * Names the teams that are invited to an event, or "everyone". Returns an empty text for a social event with more
   * than three teams.
   */
  invitedTeamsSentence(event: EventFixture, labels: readonly ContactLabel[]): string {
    if (this.isForWholeClub(event, labels)) return this.language.text('event.everyone');
    const invitedTeams = calcEvContactLabels(event, labels);
    return this.getTeamsSentence(invitedTeams, event.eventType);
  }

  /** Whether the whole club is invited. This includes the group of new members, who aren't in any section yet. */
  isForWholeClub(
    { contactLabelIds }: Pick<EventFixture, 'contactLabelIds'>,
    labels: readonly ContactLabel[],
  ): boolean {
    if (!hasAllSections(contactLabelIds, labels)) return false;

    const invitedIds = withDescendantLabels(contactLabelIds, labelsById(labels));
    const newMemberGroups = labels.filter(isNewMemberGroup);
    return newMemberGroups.every(({ contactLabelId }) => invitedIds.has(contactLabelId));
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
    void this.browser.sysAppOpenUrl(url);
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
