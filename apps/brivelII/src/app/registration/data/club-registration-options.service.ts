import { inject, Service } from '@angular/core';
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

/** Members count as new for this long after they were added. After a reload, nothing else tells who is new. */
const NEW_MEMBER_PERIOD_MS = HOUR_MS;

/** The members whose answers are complete, with the teams and roles that they had when this was checked. */
interface CompleteMembers {
  /** The time at which the club had last changed its questions. */
  questionsEditedAt: number;
  teamsByMemberId: Map<number, string>;
}

/** A member who has to answer questions of the club. */
export interface RegFormRequirement {
  userAccountId: number;
  name: string;
  /** Whether the member answers the questions for guardians. */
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
@Service()
export class ClubRegistrationOptionsService extends RegistrationQuestions {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly attributes = inject(UserAttributesService);
  private readonly labels = inject(ContactLabelService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly router = inject(Router);

  /** The members of the family with open questions. Undefined until this was checked. */
  readonly regFormRequired = this.clubs.createClubState<RegFormRequirement[]>();
  /** Members without open questions. They are checked again only if the questions or their teams change. */
  private readonly completeMembers = this.clubs.createClubState<CompleteMembers>();
  private runningCheck?: { key: string; result: Promise<boolean | undefined> };
  private lastOpenForm?: RegistrationFormVariables;
  /** The page from which the form was opened, and to which it returns. */
  private previousPage = '';

  /**
   * The members with open questions. This is checked again when the person, their family, the club or its questions
   * change.
   */
  readonly membersWithOpenQuestions: Observable<RegFormRequirement[]> = this.account.currentUser.pipe(
    switchMap(({ userAccountId }) =>
      this.clubs.currentClub.pipe(
        map((club) => ({ userAccountId, club, children: this.childIdsOfUser(club).join() })),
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
    // After a change of club, `regFormRequired` is undefined until the new check is finished.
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
    const childIds = this.childIdsOfUser(club).join();
    const key = `${club.club} ${userAccountId} ${club.editedRegistrationOptions} ${childIds}`;
    if (this.runningCheck?.key === key) return this.runningCheck.result;

    const result = this.checkFamily(userAccountId, club).finally(() => {
      if (this.runningCheck?.result === result) {
        this.runningCheck = undefined;
      }
    });
    this.runningCheck = { key, result };
    return result;
  }

  /** The children of the signed-in person. */
  private childIdsOfUser({ addressBookId }: ClubRecord): number[] {
    return relativeIds(this.account.getCurrentUser().dependants, addressBookId);
  }

  private async checkFamily(userAccountId: number, club: ClubRecord): Promise<boolean | undefined> {
    const hasQuestions = (club.editedRegistrationOptions ?? -1) > 0;
    const isCurrentClub = () => this.clubs.getCurrentClub().club === club.club;
    if (hasQuestions) {
      await this.waitForAddressBook();
    }
    const requirements =
      hasQuestions && isCurrentClub() ? await this.tryToFindRequirements(userAccountId, club) : [];
    if (!requirements || !isCurrentClub()) return undefined;

    // If only a child was checked and has no open questions, the parent may still have some.
    const isSignedInPerson = userAccountId === this.account.getCurrentUser().userAccountId;
    if (requirements.length || isSignedInPerson) {
      this.regFormRequired.next(requirements);
    }
    return requirements.length > 0;
  }

  private async waitForAddressBook(): Promise<void> {
    // People who have just registered need the answer at once, so the address book isn't left to load by itself.
    if (this.account.justRegistered) {
      await this.addressBook.waitForAllMembers();
    } else {
      await firstValueFrom(this.addressBook.full2022AddressBookReady.pipe(filter(Boolean)));
    }
  }

  /** Shows an error and returns undefined if the open questions couldn't be checked. */
  private async tryToFindRequirements(
    userAccountId: number,
    club: ClubRecord,
  ): Promise<RegFormRequirement[] | undefined> {
    try {
      return await this.findRequirements(userAccountId, club);
    } catch (error) {
      this.reportFailure(error, 'socketErrors.registationOptions');
      return undefined;
    }
  }

  /** Finds the family members with open questions. Returns undefined if the questions couldn't be loaded. */
  private async findRequirements(
    userAccountId: number,
    club: ClubRecord,
  ): Promise<RegFormRequirement[] | undefined> {
    const member = await this.loadMember(userAccountId);
    if (!member) return [];

    const teamsByMemberId = this.teamsOfCompleteMembers(club);
    const family = [member, ...(await this.loadChildren(member, club))];
    const membersToCheck = family.filter((relative) => {
      const answersCheckedAt = relative.regData?.checked ?? -1;
      const isComplete =
        teamsByMemberId.get(relative.userAccountId) === teamsAndRolesOf(relative) ||
        answersCheckedAt > (club.editedRegistrationOptions ?? -1);
      return !isDeletedMember(relative) && !isDeclined(relative) && !isComplete;
    });
    const requirements: RegFormRequirement[] = [];
    for (const relative of this.withNewMembersFirst(membersToCheck)) {
      const questions = await this.getClubRegistrationOptions(club, false, relative.userAccountId);
      if (!questions) return undefined;

      const requirement = await this.requirementFor(relative, questions, club);
      if (requirement) {
        requirements.push(requirement);
      } else {
        teamsByMemberId.set(relative.userAccountId, teamsAndRolesOf(relative));
      }
    }
    return requirements;
  }

  private async loadMember(id: number): Promise<Contact | undefined> {
    const [member] = await this.addressBook.getMissingContact(id);
    // The address book also finds nobody if the request fails. In that case `requestContact()` throws an error.
    return member ?? this.addressBook.requestContact(id);
  }

  private async loadChildren(member: Contact, club: ClubRecord): Promise<Contact[]> {
    const childIds = new Set(dependantIdsOf(member, club.addressBookId));
    // A new child is already in the person's own data, but may still be missing in the address book.
    const isSignedInPerson = member.userAccountId === this.account.getCurrentUser().userAccountId;
    if (isSignedInPerson) {
      this.childIdsOfUser(club).forEach((id) => childIds.add(id));
    }
    const children = await Promise.all([...childIds].map((id) => this.loadMember(id)));
    return children.filter((child) => child !== undefined);
  }

  /** The teams of the members whose answers are complete. This list begins anew when the club changes its questions. */
  private teamsOfCompleteMembers(club: ClubRecord): Map<number, string> {
    const questionsEditedAt = club.editedRegistrationOptions ?? -1;
    const completeMembers = this.completeMembers.value;
    if (completeMembers?.questionsEditedAt === questionsEditedAt) return completeMembers.teamsByMemberId;

    const teamsByMemberId = new Map<number, string>();
    this.completeMembers.next({ questionsEditedAt, teamsByMemberId });
    return teamsByMemberId;
  }

  /** Sorts new members first, because parents who have just registered a child expect questions about this child. */
  private withNewMembersFirst(members: Contact[]): Contact[] {
    const isNew = ({ userAccountId, address }: Contact) => {
      const isJustRegistered = this.clubRegister.newMemberIds.includes(userAccountId);
      return isJustRegistered || address.createdTimestamp > Date.now() - NEW_MEMBER_PERIOD_MS;
    };
    const newMembers = members.filter(isNew);
    const otherMembers = members.filter((member) => !newMembers.includes(member));
    return [...newMembers, ...otherMembers];
  }

  /** Returns the member's open questions, or undefined if everything is answered. */
  private async requirementFor(
    member: Contact,
    questions: RegistrationOption[],
    club: ClubRecord,
  ): Promise<RegFormRequirement | undefined> {
    const memberQuestions = await this.questionsForMember(member, questions, club, { noStatements: true });
    const unanswered = memberQuestions.questions.filter(needsAnswer);
    if (!unanswered.length) return undefined;

    const { userAccountId, firstName, lastName } = member;
    return {
      userAccountId,
      name: fullName({ firstName, lastName }),
      isGuardian: memberQuestions.ageGroup === 'GUARDIANS',
      reason: { unanswered, reason: memberQuestions.reason },
    };
  }

  /** The id of a family member with an unsigned declaration, even if it isn't required. */
  async findMemberWithUnsignedDeclaration(club: ClubRecord): Promise<number | undefined> {
    const userId = this.account.getCurrentUser().userAccountId;
    for (const memberId of [userId, ...this.childIdsOfUser(club)]) {
      const [member] = await this.addressBook.getMissingContact(memberId);
      const questions = member && (await this.getClubRegistrationOptions(club, false, memberId));
      if (!questions) continue;

      const declarations = questions.filter(({ type }) => type === 'DECLARATION');
      const memberDeclarations = await this.questionsForMember(member, declarations, club);
      const isUnsigned = memberDeclarations.questions.some(
        ({ value }) => !value?.booleanValue || !value.userValue,
      );
      if (isUnsigned) return memberId;
    }
    return undefined;
  }

  /** The questions that the signed-in person has to answer for this member. */
  async questionsForMember(
    member: Contact,
    questions: RegistrationOption[],
    club: ClubRecord,
    { noStatements } = { noStatements: false },
  ) {
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const userId = this.account.getCurrentUser().userAccountId;
    const [answering = member] = await this.addressBook.getMissingContact(userId);
    return questionsFor(member, questions, { labels, answering, club, live: true, noStatements });
  }

  /** Opens the questionnaire if somebody has to answer, or else shows the existing answers. */
  async membershipInfoStart(showAnswers: boolean, club: ClubRecord): Promise<void> {
    if (!this.regFormRequired.value?.length) {
      const isChecked = await this.checkAgain(club);
      if (!isChecked) return;
    }

    const requirements = this.regFormRequired.value ?? [];
    const requirement = nextRequirement(requirements);
    if (!requirement) {
      await this.showExistingAnswers(club);
      return;
    }

    if (requirements.length > 1) {
      const isConfirmed = await this.announceSeveralForms(club);
      if (!isConfirmed) return;
    }
    await this.openForm({
      preview: false,
      justLive: true,
      noClose: false,
      showAnswers,
      privacy: false,
      asGuardian: requirement.isGuardian,
      targetUserAccountId: requirement.userAccountId,
    });
  }

  /**
   * The first check may not be finished, or the person may have postponed the questions. Returns false if the check
   * fails, after showing the error.
   */
  private async checkAgain(club: ClubRecord): Promise<boolean> {
    const hasOpenQuestions = await this.loader.withLoader(async () => {
      await this.addressBook.waitForAllMembers();
      return this.checkRegistrationRequired(this.account.getCurrentUser().userAccountId, club);
    });
    return hasOpenQuestions !== undefined;
  }

  private async showExistingAnswers(club: ClubRecord): Promise<void> {
    const targetUserAccountId = await this.askWhoseAnswers(club);
    if (!targetUserAccountId) return;

    await this.openForm({
      preview: false,
      justLive: true,
      noClose: false,
      showAnswers: true,
      asGuardian: false,
      targetUserAccountId,
    });
  }

  /** Tells the person that they have to answer for several family members. Returns false if they cancel. */
  private async announceSeveralForms(club: ClubRecord): Promise<boolean> {
    const isCompulsory = !!club.registrationSettings?.['registrationCompulsory'];
    const answer = await this.alerts.ask(
      'regForms.regDetails',
      'regForms.askedToDoMultiple',
      { cancel: '', ok: 'Ok' },
      { backdropDismiss: !isCompulsory },
    );
    return !!answer;
  }

  /** Asks whose answers to show, because everything is answered. Returns undefined if the person cancels. */
  private async askWhoseAnswers(club: ClubRecord): Promise<number | undefined> {
    const { userAccountId, firstName } = this.account.getCurrentUser();
    const childIds = this.childIdsOfUser(club);
    const contacts = await Promise.all(childIds.map((id) => this.addressBook.getMissingContact(id)));
    const children = contacts.flat().filter((child) => !isDeletedMember(child));
    const header = 'regForms.regDetails';
    const message = 'regForms.alreadyCompleted';
    if (children.length) {
      const family = [{ userAccountId, firstName }, ...children];
      const choices = family.map((member) => ({ label: member.firstName, value: member.userAccountId }));
      return this.alerts.choose(header, message, choices);
    }

    const buttons = { cancel: '', ok: 'Ok' };
    const answer = await this.alerts.ask(header, message, buttons, { backdropDismiss: true });
    return answer ? userAccountId : undefined;
  }

  private async openForm(variables: RegistrationFormVariables): Promise<void> {
    this.lastOpenForm = variables;
    this.previousPage = this.router.url;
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

  /** Returns the page from which the form was opened. Later calls return the home page. */
  takePreviousPage(): string {
    const page = this.previousPage || '/app/dashboard';
    this.previousPage = '';
    return page;
  }

  /** Stops the home page from asking for the answers until the next check. */
  setDashboardDone(): void {
    this.regFormRequired.next([]);
  }

  /** Shows the club's privacy notices again if they have changed. Returns true when this is done. */
  async checkForPrivacy(club: ClubRecord): Promise<true> {
    const hasNoQuestions = (club.editedRegistrationOptions ?? -1) < 1;
    if (hasNoQuestions) return true;

    const questions = await this.getClubRegistrationOptions(club);
    const notices = questions ? filterQuestions(questions, { privacyOnly: true, live: true }) : [];
    if (!notices.length) return true;

    const lastChangedAt = Math.max(...notices.map(({ clubOption }) => clubOption?.edited ?? 0));
    const consents = (await firstDefinedValue(this.attributes.hasAttribute('privacyAccepted'))) || [];
    const isAccepted = consents.some(
      ({ dravoVoucherId, edited }) => dravoVoucherId === club.dravoVoucherId && edited > lastChangedAt,
    );
    const isCurrentClub = this.clubs.getCurrentClub().club === club.club;
    if (!isAccepted && isCurrentClub) {
      const modalOptions = { cssClass: 'new-privacy', backdropDismiss: false };
      await this.modals.open(privacyNotice, { privacyQs: notices, voucher: club }, modalOptions);
    }
    return true;
  }
}

/** The form that should be filled in first. Parents answer for their children before they answer for themselves. */
export function nextRequirement(requirements: readonly RegFormRequirement[]): RegFormRequirement | undefined {
  return requirements.find(({ isGuardian }) => !isGuardian) ?? requirements.at(-1);
}

/** The teams and roles of a member, as a text to compare. They decide which questions the member is asked. */
const teamsAndRolesOf = ({ addressLabels }: Contact): string =>
  addressLabels
    .filter(isLive)
    .map(({ contactLabelId, clubRole }) => `${contactLabelId} ${clubRole.name}`)
    .sort()
    .join();
