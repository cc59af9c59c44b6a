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

/** After a reload, who is so new in the club is known only by that. */
const JUST = HOUR_MS;

/** A member who still has questions to answer. */
export interface RegFormRequirement {
  userAccountId: number;
  name: string;
  /** Asked as somebody who looks after others. */
  isGuardian: boolean;
  reason: { unanswered: RegistrationOption[]; reason: string };
}

/** How the questionnaire opens. */
export interface RegistrationFormVariables {
  preview: boolean;
  justLive: boolean;
  showAnswers?: boolean;
  privacy?: boolean;
  asGuardian?: boolean;
  noClose?: boolean;
  /** Whose answers are given. */
  targetUserAccountId?: number;
  /** Of a preview. */
  viewAs?: RegistrationAgeGroup;
}

/** The questions that a club asks its members, and who still has to answer. Those given are never kept on the device. */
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

  /** Who has to answer, as the last check found it; undefined before. */
  readonly regFormRequired = this.clubs.createClubState<RegFormRequirement[]>();
  /** Whose answers were complete, and where; they aren't asked for again as long as the questions stay the same. */
  private readonly complete = this.clubs.createClubState<{ since: number; places: Map<number, string> }>();
  private running?: { key: string; answer: Promise<boolean | undefined> };
  private lastOpenForm?: RegistrationFormVariables;
  /** Where a form was opened, and where it leads back to. */
  private openedFrom = '';

  /** The same, checked whenever the person, their family or the club changes, or the club its questions. */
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
    // In the next club it has to be found out first.
    filter((due) => !!due),
  );

  constructor() {
    super();
    // Who comes next, or goes to another club, never answers for somebody from before.
    this.clubs.beforeClubChange.subscribe(() => (this.lastOpenForm = undefined));
  }

  /**
   * Whether a member or one of their children has a question open; undefined when that couldn't be found out. Who asks
   * during a check shares its answer.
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

  /** For whom the signed-in person answers. */
  private ownIds({ addressBookId }: ClubRecord): number[] {
    return relativeIds(this.account.getCurrentUser().dependants, addressBookId);
  }

  private async check(userAccountId: number, club: ClubRecord): Promise<boolean | undefined> {
    const edited = club.editedRegistrationOptions ?? -1;
    const isCurrent = () => this.clubs.getCurrentClub().club === club.club;
    // Who has just registered looks at nothing else meanwhile.
    if (edited > 0 && this.account.justRegistered) {
      await this.addressBook.whole();
    } else if (edited > 0) {
      await firstValueFrom(this.addressBook.full2022AddressBookReady.pipe(filter(Boolean)));
    }
    const due = edited > 0 && isCurrent() ? await this.findDue(userAccountId, club) : [];
    if (!isCurrent()) return undefined;

    // That a child has nothing open says nothing of the parent.
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    if (due && (due.length || isOwn)) {
      this.regFormRequired.next(due);
    }
    return due && due.length > 0;
  }

  /** Nothing when it couldn't be found out. */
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
      // Nobody may mean that there was no answer.
      return known ?? this.addressBook.readContact(id);
    };
    const member = await find(userAccountId);
    if (!member) return [];

    const edited = club.editedRegistrationOptions ?? -1;
    if (this.complete.value?.since !== edited) {
      this.complete.next({ since: edited, places: new Map() });
    }
    const places = this.complete.value?.places ?? new Map<number, string>();
    // The book hears later than the person of a child whom they have just brought.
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
    // A parent has the child in mind whom they have just registered, and would take another's questions for that one's.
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

  /** Who of the person's family has a declaration left to sign, though the club doesn't insist on it. */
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

  /** What the club asks a member when the signed-in person answers. */
  async askedOf(member: Contact, questions: RegistrationOption[], club: ClubRecord, noStatements = false) {
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const me = this.account.getCurrentUser();
    const [answering = member] = await this.addressBook.getMissingContact(me.userAccountId);
    return questionsFor(member, questions, { labels, answering, club, live: true, noStatements });
  }

  /** Opens the questionnaire for who has to answer, or for the person to look at their answers. */
  async membershipInfoStart(showAnswers: boolean, club: ClubRecord): Promise<void> {
    if (!this.regFormRequired.value?.length) {
      // In the first seconds of a start, nobody has found out yet; and what was put off is asked again.
      const isDue = await this.loader.withLoader(async () => {
        await this.addressBook.whole();
        return this.checkRegistrationRequired(this.account.getCurrentUser().userAccountId, club);
      });
      // The person was told why.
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

  /** All is answered, and parents may want to look at what they said of a child. Nothing when they turn back. */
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

  /** Handed over once: who opens the form another way doesn't answer for the person from before. */
  getFormVariables(): RegistrationFormVariables | undefined {
    const variables = this.lastOpenForm;
    this.lastOpenForm = undefined;
    return variables;
  }

  /** Where the person was when the form opened. */
  whereFrom(): string {
    const from = this.openedFrom;
    this.openedFrom = '';
    return from || '/app/dashboard';
  }

  /** Home doesn't ask again for now. */
  setDashboardDone(): void {
    this.regFormRequired.next([]);
  }

  /** Shows what the club says about people's data once more when it has changed. True once that is settled. */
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

/** Whose form comes first: a parent fills in those of the children before their own. */
export function nextOf(due: readonly RegFormRequirement[]): RegFormRequirement | undefined {
  return due.find(({ isGuardian }) => !isGuardian) ?? due.at(-1);
}

/** What the club asks somebody depends on their teams, and on what they are there. */
const placesOf = ({ addressLabels }: Contact): string =>
  addressLabels
    .filter(isLive)
    .map(({ contactLabelId, clubRole }) => `${contactLabelId} ${clubRole.name}`)
    .sort()
    .join();
