import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { dependantIdsOf, fullName, isDeclined, isDeletedMember, isLive, relativeIds } from '@common/members';
import { filterQuestions, needsAnswer, questionsFor } from '@common/registration-questions';
import { HOUR_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { RegistrationAgeGroup, RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { distinctUntilChanged, filter, firstValueFrom, map, type Observable, switchMap } from 'rxjs';
import { privacyNotice } from '../registration.screens';
import { ClubRegisterService } from './club-register.service';
import { RegistrationQuestions } from './registration-questions';

/** During this time after they were added, members count as new. After a reload, this is the only way to tell. */
const JUST = HOUR_MS;

/** A member who has to answer questions of the club. */
export interface RegFormRequirement {
  userAccountId: number;
  name: string;
  /** These are the questions for guardians. */
  isGuardian: boolean;
  reason: { unanswered: RegistrationOption[]; reason: string };
}

/** The options with which the questionnaire opens. */
export interface RegistrationFormVariables {
  preview: boolean;
  justLive: boolean;
  showAnswers?: boolean;
  privacy?: boolean;
  asGuardian?: boolean;
  noClose?: boolean;
  /** The member whom the answers are about. */
  targetUserAccountId?: number;
  /** The group of members for which a preview shows the questions. */
  viewAs?: RegistrationAgeGroup;
}

/**
 * Loads the questions that a club asks its members, and finds out who still has to answer them. Answers are never
 * stored on the device.
 */
@Injectable({ providedIn: 'root' })
export class ClubRegistrationOptionsService extends RegistrationQuestions {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly attributes = inject(UserAttributesService);
  private readonly labels = inject(ContactLabelService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly register = inject(ClubRegisterService);
  private readonly router = inject(Router);

  /** The members of the family with open questions. Undefined until this was checked. */
  readonly regFormRequired = this.clubs.createClubState<RegFormRequirement[]>();
  /**
   * Members without open questions, with their teams at that time. They are checked again only if the questions or
   * their teams change.
   */
  private readonly complete = this.clubs.createClubState<{ since: number; places: Map<number, string> }>();
  private running?: { key: string; answer: Promise<boolean | undefined> };
  private lastOpenForm?: RegistrationFormVariables;
  /** The page from which the form was opened, and to which it returns. */
  private openedFrom = '';

  /**
   * The members with open questions. This is checked again when the person, their family, the club or its questions
   * change.
   */
  readonly formsDue: Observable<RegFormRequirement[]> = this.account.currentUser.pipe(
    switchMap(({ userAccountId }) =>
      this.clubs.currentClub.pipe(
        map((club) => ({ userAccountId, club, children: this.ownIds(club).join() })),
      ),
    ),
    filter(({ userAccountId, club }) => !!userAccountId && !!club.addressBookId),
    distinctUntilChanged(
      (one, other) =>
        one.userAccountId === other.userAccountId &&
        one.children === other.children &&
        one.club.club === other.club.club &&
        one.club.editedRegistrationOptions === other.club.editedRegistrationOptions,
    ),
    switchMap(async ({ userAccountId, club }) => this.checkRegistrationRequired(userAccountId, club)),
    switchMap(() => this.regFormRequired),
    // After a change of club, it is undefined until the new check is finished.
    filter((due) => !!due),
  );

  constructor() {
    super();
    // After a change of club or a new sign-in, nobody may continue the form of the previous member.
    this.clubs.beforeClubChange.subscribe(() => (this.lastOpenForm = undefined));
  }

  /**
   * Whether a member or one of their children has open questions. Returns undefined if this couldn't be checked.
   * Simultaneous calls share one check.
   */
  checkRegistrationRequired(userAccountId: number, club: ClubRecord): Promise<boolean | undefined> {
    const key = `${club.club} ${userAccountId} ${club.editedRegistrationOptions} ${this.ownIds(club).join()}`;
    if (this.running?.key === key) return this.running.answer;
    const answer = this.check(userAccountId, club).finally(() => {
      if (this.running?.answer === answer) {
        this.running = undefined;
      }
    });
    this.running = { key, answer };
    return answer;
  }

  /** The children of the signed-in person. */
  private ownIds({ addressBookId }: ClubRecord): number[] {
    return relativeIds(this.account.getCurrentUser().dependants, addressBookId);
  }

  private async check(userAccountId: number, club: ClubRecord): Promise<boolean | undefined> {
    const edited = club.editedRegistrationOptions ?? -1;
    const isCurrent = () => this.clubs.getCurrentClub().club === club.club;
    // People who have just registered need the answer at once, so the address book isn't left to load by itself.
    if (edited > 0 && this.account.justRegistered) {
      await this.addressBook.waitForAllMembers();
    } else if (edited > 0) {
      await firstValueFrom(this.addressBook.full2022AddressBookReady.pipe(filter(Boolean)));
    }
    const due = edited > 0 && isCurrent() ? await this.findDue(userAccountId, club) : [];
    if (!isCurrent()) return undefined;

    // If only a child was checked and has no open questions, the parent may still have some.
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    if (due && (due.length || isOwn)) {
      this.regFormRequired.next(due);
    }
    return due && due.length > 0;
  }

  /** Returns undefined if this couldn't be checked. */
  private async findDue(userAccountId: number, club: ClubRecord): Promise<RegFormRequirement[] | undefined> {
    try {
      return await this.dueIn(userAccountId, club);
    } catch (error) {
      return this.failed(error, 'socketErrors.registationOptions') || undefined;
    }
  }

  private async dueIn(userAccountId: number, club: ClubRecord): Promise<RegFormRequirement[] | undefined> {
    const find = async (id: number) => {
      const [known] = await this.addressBook.getMissingContact(id);
      // The address book also finds nobody if the request fails. In that case `readContact()` throws an error.
      return known ?? this.addressBook.requestContact(id);
    };
    const member = await find(userAccountId);
    if (!member) return [];

    const edited = club.editedRegistrationOptions ?? -1;
    if (this.complete.value?.since !== edited) {
      this.complete.next({ since: edited, places: new Map() });
    }
    const places = this.complete.value?.places ?? new Map<number, string>();
    // A new child is already in the person's own data, but may still be missing in the address book.
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    const childIds = [...dependantIdsOf(member, club.addressBookId), ...(isOwn ? this.ownIds(club) : [])];
    const children = await Promise.all([...new Set(childIds)].map(find));
    const family = [member, ...children.flatMap((child) => child ?? [])].filter(
      (one) =>
        !isDeletedMember(one) &&
        !isDeclined(one) &&
        places.get(one.userAccountId) !== placesOf(one) &&
        !((one.regData?.checked ?? -1) > edited),
    );
    const isNew = ({ userAccountId, address }: Contact) =>
      this.register.newcomerIds.includes(userAccountId) || address.createdTimestamp > Date.now() - JUST;
    const due: RegFormRequirement[] = [];
    // New members come first. Parents who have just registered a child expect questions about this child.
    for (const one of [...family.filter(isNew), ...family.filter((other) => !isNew(other))]) {
      const questions = await this.getClubRegistrationOptions(club, false, one.userAccountId);
      if (!questions) return undefined;
      const found = await this.judge(one, questions, club);
      if (found) {
        due.push(found);
      } else {
        places.set(one.userAccountId, placesOf(one));
      }
    }
    return due;
  }

  private async judge(
    member: Contact,
    questions: RegistrationOption[],
    club: ClubRecord,
  ): Promise<RegFormRequirement | undefined> {
    const asked = await this.askedOf(member, questions, club, true);
    const unanswered = asked.questions.filter(needsAnswer);
    if (!unanswered.length) return undefined;
    const { userAccountId, firstName, lastName } = member;
    return {
      userAccountId,
      name: fullName({ firstName, lastName }),
      isGuardian: asked.ageGroup === 'GUARDIANS',
      reason: { unanswered, reason: asked.reason },
    };
  }

  /** The id of a family member with an unsigned declaration, even if it isn't required. */
  async findUnsigned(club: ClubRecord): Promise<number | undefined> {
    for (const id of [this.account.getCurrentUser().userAccountId, ...this.ownIds(club)]) {
      const [member] = await this.addressBook.getMissingContact(id);
      const questions = member && (await this.getClubRegistrationOptions(club, false, id));
      if (!questions) continue;
      const declarations = questions.filter(({ type }) => type === 'DECLARATION');
      const asked = await this.askedOf(member, declarations, club);
      if (asked.questions.some(({ value }) => !value?.booleanValue || !value.userValue)) return id;
    }
    return undefined;
  }

  /** The questions for a member, if the signed-in person answers them. */
  async askedOf(member: Contact, questions: RegistrationOption[], club: ClubRecord, noStatements = false) {
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const me = this.account.getCurrentUser();
    const [answering = member] = await this.addressBook.getMissingContact(me.userAccountId);
    return questionsFor(member, questions, { labels, answering, club, live: true, noStatements });
  }

  /** Opens the questionnaire if somebody has to answer, or else shows the existing answers. */
  async membershipInfoStart(showAnswers: boolean, club: ClubRecord): Promise<void> {
    if (!this.regFormRequired.value?.length) {
      // Checks again, because the first check may not be finished, or the questions may have been postponed.
      const isDue = await this.loader.withLoader(async () => {
        await this.addressBook.waitForAllMembers();
        return this.checkRegistrationRequired(this.account.getCurrentUser().userAccountId, club);
      });
      // The check has failed, and the person has seen the error.
      if (isDue === undefined) return;
    }
    const due = this.regFormRequired.value ?? [];
    const next = nextOf(due);
    const plain = { preview: false, justLive: true, noClose: false };
    if (!next) {
      const targetUserAccountId = await this.askWhoseAnswers(club);
      if (!targetUserAccountId) return;
      await this.openForm({ ...plain, showAnswers: true, asGuardian: false, targetUserAccountId });
      return;
    }

    if (due.length > 1) {
      const backdropDismiss = !club.registrationSettings?.['registrationCompulsory'];
      const ways = { cancel: '', ok: 'Ok' };
      const message = 'regForms.askedToDoMultiple';
      if (!(await this.alerts.ask('regForms.regDetails', message, ways, { backdropDismiss }))) return;
    }
    await this.openForm({
      ...plain,
      showAnswers,
      privacy: false,
      asGuardian: next.isGuardian,
      targetUserAccountId: next.userAccountId,
    });
  }

  /** Asks whose answers to show, because everything is answered. Returns undefined if the person cancels. */
  private async askWhoseAnswers(club: ClubRecord): Promise<number | undefined> {
    const { userAccountId, firstName } = this.account.getCurrentUser();
    const [header, message] = ['regForms.regDetails', 'regForms.alreadyCompleted'];
    const found = await Promise.all(this.ownIds(club).map((id) => this.addressBook.getMissingContact(id)));
    const family = [{ userAccountId, firstName }, ...found.flat().filter((child) => !isDeletedMember(child))];
    if (family.length > 1) {
      const people = family.map((one) => ({ label: one.firstName, value: one.userAccountId }));
      return this.alerts.choose(header, message, people);
    }

    const isSure = await this.alerts.ask(
      header,
      message,
      { cancel: '', ok: 'Ok' },
      { backdropDismiss: true },
    );
    return isSure && userAccountId;
  }

  private async openForm(variables: RegistrationFormVariables): Promise<void> {
    this.lastOpenForm = variables;
    this.openedFrom = this.router.url;
    await this.navigation.navigateForward('/registrationForm/membership');
  }

  /**
   * The options for the form that is about to open. They are returned only once, so that a form opened in another way
   * isn't about the same member.
   */
  getFormVariables(): RegistrationFormVariables | undefined {
    const variables = this.lastOpenForm;
    this.lastOpenForm = undefined;
    return variables;
  }

  /** The page from which the form was opened. */
  whereFrom(): string {
    const from = this.openedFrom;
    this.openedFrom = '';
    return from || '/app/dashboard';
  }

  /** Stops the home page from asking for the answers until the next check. */
  setDashboardDone(): void {
    this.regFormRequired.next([]);
  }

  /** Shows the club's privacy notices again if they have changed. Returns true when this is done. */
  async checkForPrivacy(club: ClubRecord): Promise<true> {
    if ((club.editedRegistrationOptions ?? -1) < 1) return true;

    const questions = await this.getClubRegistrationOptions(club);
    const notices = questions ? filterQuestions(questions, { privacyOnly: true, live: true }) : [];
    if (!notices.length) return true;

    const changed = Math.max(...notices.map(({ clubOption }) => clubOption?.edited ?? 0));
    const rows = (await firstDefinedValue(this.attributes.hasAttribute('privacyAccepted'))) || [];
    const isRead = rows.some(
      ({ dravoVoucherId, edited }) => dravoVoucherId === club.dravoVoucherId && edited > changed,
    );
    if (isRead || this.clubs.getCurrentClub().club !== club.club) return true;

    const look = { cssClass: 'new-privacy', backdropDismiss: false };
    await this.modals.open(privacyNotice, { privacyQs: notices, voucher: club }, look);
    return true;
  }
}

/** The form that should be filled in first. Parents answer for their children before they answer for themselves. */
export function nextOf(due: readonly RegFormRequirement[]): RegFormRequirement | undefined {
  return due.find(({ isGuardian }) => !isGuardian) ?? due.at(-1);
}

/** The teams and roles of a member, as a text to compare. They decide which questions the member is asked. */
const placesOf = ({ addressLabels }: Contact): string =>
  addressLabels
    .filter(isLive)
    .map(({ contactLabelId, clubRole }) => `${contactLabelId} ${clubRole.name}`)
    .sort()
    .join();
