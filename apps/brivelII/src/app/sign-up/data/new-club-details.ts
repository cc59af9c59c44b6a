import { computed, inject, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { readDraft } from '@app/session/data/drafts';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { type PhoneValue } from '@app/shared/data/phone-value';
import { countries, countryByCode } from '@common/countries';
import { SCHOOL } from '@common/sports';
import type { CurrentUser } from '@common/wire/session';
import type { FoundClub, NewClub } from '@common/wire/sign-up';
import { catchError, type Observable, of, switchMap, timer } from 'rxjs';
import { ClubSearchService } from './club-search.service';
import { allSports, buildShortCode, doMissingSlideStuff, type Sport, timezoneOfNewClub } from './new-club';

export type GroupType = 'Club' | 'Team' | 'School';
/** The minimum length of a club's name. Shorter names are hard to distinguish among thousands of clubs. */
export const MIN_NAME_LENGTH = 5;
const MAX_SIMILAR_CLUBS = 20;
/**
 * The storage key for what the person types before the club exists. It is kept after a reload, until the tab is closed.
 */
export const DRAFT_KEY = draftStorageKeys.newClub;
interface NewClubDraft {
  /**
   * The id of the request. The server creates only one club for it, even if it is sent again with a corrected phone
   * number.
   */
  uuid: string;
  step: number;
  firstName: string;
  lastName: string;
  email: string;
  mobile: PhoneValue | null;
  countryId: number;
  choseCountry?: boolean;
  groupType: GroupType | '';
  clubName: string;
  sportCodeId: number;
  unanswered?: UnansweredRequests;
}

/** Requests to create a club that got no answer. The server may have created the club anyway. */
interface UnansweredRequests {
  titles: string[];
  /** The codes of clubs that already had a similar name before the requests. */
  others: string[];
}

/** What somebody types about themselves and their club before it is created. A reload doesn't delete it. */
export class NewClubDetails {
  private readonly clubSearch = inject(ClubSearchService);

  readonly storedDraft = readDraft<NewClubDraft>(DRAFT_KEY);
  uuid = this.storedDraft?.uuid ?? crypto.randomUUID();

  readonly firstName = signal(this.storedDraft?.firstName ?? '');
  readonly lastName = signal(this.storedDraft?.lastName ?? '');
  readonly email = signal(this.storedDraft?.email ?? '');
  readonly mobile = signal<PhoneValue | null>(this.storedDraft?.mobile ?? null);
  readonly countryId = signal(this.storedDraft?.countryId ?? 0);
  private readonly choseCountry = signal(!!this.storedDraft?.choseCountry);

  readonly selectedGroupType = signal<GroupType | ''>(this.storedDraft?.groupType ?? '');

  readonly clubName = signal(this.storedDraft?.clubName ?? '');
  readonly selectedSports = signal<Sport | undefined>(
    allSports.find(({ sportCodeId }) => sportCodeId === this.storedDraft?.sportCodeId),
  );
  readonly unansweredRequests = signal<UnansweredRequests>(
    this.storedDraft?.unanswered ?? { titles: [], others: [] },
  );
  private readonly similarClubs = toSignal(
    toObservable(this.clubName).pipe(switchMap((name) => this.findSimilarClubs(name.trim()))),
    { initialValue: [] },
  );
  /**
   * Existing clubs with a similar name, which the person could join instead. The club that they are just creating is
   * left out.
   */
  readonly clubData = computed(() => {
    const { titles, others } = this.unansweredRequests();
    const isBeingCreated = ({ club, title }: FoundClub) => titles.includes(title) && !others.includes(club);
    return this.similarClubs()
      .filter((club) => !isBeingCreated(club))
      .slice(0, MAX_SIMILAR_CLUBS);
  });

  private findSimilarClubs(name: string): Observable<FoundClub[]> {
    if (name.length < MIN_NAME_LENGTH) return of([]);

    // Wait until the person pauses typing.
    return timer(400).pipe(
      switchMap(() => this.clubSearch.findByName(name)),
      catchError(() => of([])),
    );
  }

  createDraft(step: number): NewClubDraft {
    return {
      uuid: this.uuid,
      step,
      firstName: this.firstName(),
      lastName: this.lastName(),
      email: this.email(),
      mobile: this.mobile(),
      countryId: this.countryId(),
      choseCountry: this.choseCountry(),
      groupType: this.selectedGroupType(),
      clubName: this.clubName(),
      sportCodeId: this.selectedSports()?.sportCodeId ?? 0,
      unanswered: this.unansweredRequests(),
    };
  }

  fillInEmptyDetails(founder: CurrentUser): void {
    this.firstName.update((typedName) => typedName || (founder.firstName ?? ''));
    this.lastName.update((typedName) => typedName || (founder.lastName ?? ''));
    this.email.update((typedEmail) => typedEmail || (founder.email ?? ''));
  }

  /** Returns the fields of the request that creates the club. */
  newClubObj(founder: CurrentUser | undefined): NewClub {
    const groupType = this.selectedGroupType();
    // A sport that was chosen earlier doesn't apply to a school.
    const sport = groupType === 'School' ? undefined : this.selectedSports();
    const sportCodeId = sport?.sportCodeId ?? SCHOOL;
    const { branding, ...defaultSettings } = doMissingSlideStuff(sportCodeId);
    const title = this.clubName().trim();
    const countryCode = countries.find(({ id }) => id === this.countryId())?.code ?? 'GB';
    const newClub: NewClub = {
      ...defaultSettings,
      timezone: timezoneOfNewClub(countryCode),
      uuid: this.uuid,
      branding: JSON.stringify(branding),
      club: buildShortCode(title),
      sportCodeId,
      title,
      singleTeam: groupType === 'Team',
      teamName: '',
      schoolVoucher: groupType === 'School' ? 'true' : '',
      firstName: this.firstName().trim(),
      lastName: this.lastName().trim(),
      email: this.email().trim(),
      countryId: this.countryId(),
      countryCode: countryCode.toLowerCase(),
      mobileNumber: this.mobile()?.e164Number ?? '',
    };
    if (founder) {
      newClub.userAccountId = founder.userAccountId;
    }
    return newClub;
  }

  /** Selects the country of the phone number, unless the person has chosen another one. */
  onPhoneChange(phone: PhoneValue | null): void {
    this.mobile.set(phone);
    const country = phone && countryByCode(phone.countryCode);
    if (country && !this.choseCountry()) {
      this.countryId.set(country.id);
    }
  }

  chooseCountry(countryId: number): void {
    const isCountryChosen = countryId > 0;
    this.choseCountry.set(isCountryChosen);
    this.countryId.set(countryId);
  }
}
