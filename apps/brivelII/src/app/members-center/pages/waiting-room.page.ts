import { Component, computed, inject, input, type OnDestroy, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AddContactService } from '@app/contacts/data/add-contact.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import {
  type Applicant,
  describeFamilyOfApplicant,
  findChildWithSameName,
  findExistingChild,
  groupApplicants,
  hasUnknownBirthday,
  isApplicantInSection,
} from '@app/member/data/applicants';
import { DeclinedPaymentsService } from '@app/member/data/declined-payments.service';
import { MemberContactService } from '@app/member/data/member-contact.service';
import { MemberProfileService } from '@app/member/data/member-profile.service';
import { TeamQuestionService } from '@app/member/data/team-question.service';
import { WaitingDecisionService } from '@app/member/data/waiting-decision.service';
import { memberProfile } from '@app/member/member.screens';
import { NotificationService } from '@app/newsfeed/data/notification.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { DragScrollDirective } from '@app/shared/directives/drag-scroll.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { firstDefinedValue } from '@common/loadable';
import { ageOf, dependantIdsOf, guardianIdsOf, isWaiting, labelsById } from '@common/members';
import { MINUTE_MS } from '@common/time';
import { withTimeout } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import { IonNav } from '@ionic/angular/ion-nav';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom } from 'rxjs';
import { filterByAge } from '../data/age-search';
import { type ApplicantForms, ApplicantFormsService } from '../data/applicant-forms.service';

/** How long the list waits for additional data about the applicants, in milliseconds. */
const EXTRA_DATA_TIMEOUT_MS = 3000;

/** After this time, the address book has a new decision. */
const ADDRESS_BOOK_DELAY_MS = 1000;
const ALL_SECTIONS = -1;

/** Lists the people who want to join the club, so that an administrator can accept or decline them. */
@Component({
  selector: 'app-waiting-room',
  imports: [
    ionic,
    ModalHeadComponent,
    DateTimePipe,
    DragScrollDirective,
    NotLoadedComponent,
    StandardHeaderComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './waiting-room.page.html',
  styleUrl: './waiting-room.page.css',
})
export class WaitingRoomPage implements OnDestroy {
  private readonly account = inject(UserAccountService);
  private readonly rights = inject(RightsService);
  protected readonly adding = inject(AddContactService);
  private readonly alerts = inject(AlertsService);
  private readonly applicantForms = inject(ApplicantFormsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly contacting = inject(MemberContactService);
  private readonly dates = inject(DateTimeService);
  protected readonly decisions = inject(WaitingDecisionService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly notifications = inject(NotificationService);
  private readonly modalController = inject(ModalController);
  private readonly profiles = inject(MemberProfileService);
  private readonly teams = inject(TeamQuestionService);
  private readonly toasts = inject(ToastService);

  private readonly stack = inject(IonNav, { optional: true });

  readonly inModal = input(false);

  private readonly allLabels = toSignal(this.labels.currentContactLabels);
  private readonly allMembers = toSignal(this.addressBook.viewAddressBook);
  private readonly contactLabels = computed(() => labelsById(this.allLabels() ?? []));
  private readonly waitingPeople = signal<Contact[] | undefined>(undefined);
  protected readonly hasFailed = signal(false);
  protected readonly isLoaded = computed(() => !!this.waitingPeople());
  private readonly applicants = computed(() =>
    groupApplicants(this.waitingPeople() ?? [], this.contactLabels()),
  );
  protected readonly sectionContactLabels = computed(() => this.applicants().sections);
  /**
   * The decisions since the list was loaded, by the applicant's id. These applicants stay in the list, so that the
   * cards don't move and nobody taps the next one by mistake.
   */
  protected readonly decisionsById = signal<ReadonlyMap<number, 'accept' | 'decline'>>(new Map());
  /**
   * The people who were accepted since the list was loaded, by their id. Guardians are accepted with their child, and
   * may have no card of their own.
   */
  private readonly acceptedPeople = new Map<number, Contact>();
  /** The number of people who have applied since the list was loaded. */
  protected readonly newApplicantCount = signal(0);
  private readonly chosenSectionId = signal(ALL_SECTIONS);
  /** The id of the selected section. If it has no more applicants, everybody is shown. */
  protected readonly selectedSectionId = computed(() => {
    const chosenId = this.chosenSectionId();
    const sections = this.sectionContactLabels();
    const hasApplicants = sections.some(({ contactLabelId }) => contactLabelId === chosenId);
    return hasApplicants ? chosenId : ALL_SECTIONS;
  });
  protected readonly currentParam = signal('');
  protected readonly canInvite = computed(() => this.rights.rights().canManageMembers);
  protected readonly showDeclined = signal(false);
  protected readonly waitBeforeRefresh = signal(false);
  private timer?: ReturnType<typeof setTimeout>;

  /** The applicants in the list: those of the selected section who match the search for an age. */
  protected readonly waitingRoomUsers = computed(() => {
    const applicants = this.filterBySection(this.applicants().open);
    const people = applicants.map(({ contact }) => contact);
    const parseDay = (text: string) => {
      const day = this.dates.fromFormat(text, 'd/MM/yyyy');
      return day.isValid ? day.toMillis() : 0;
    };
    const matchingPeople = new Set(filterByAge(people, this.currentParam(), parseDay));
    return applicants.filter(({ contact }) => matchingPeople.has(contact));
  });
  /** The names of each applicant's guardians and dependants, and the message from the family, by the applicant's id. */
  protected readonly families = computed(() => {
    // Guardians may be loaded later, so this is calculated again when the address book changes.
    this.allMembers();
    const findMember = (id: number) => this.addressBook.getContactSync(id);
    const { open, declined } = this.applicants();
    return new Map(
      [...open, ...declined].map(({ contact }) => [
        contact.userAccountId,
        describeFamilyOfApplicant(contact, findMember),
      ]),
    );
  });
  /** For each applicant's id, the existing member who seems to be the same child. */
  protected readonly existingChildren = computed(() => {
    const members = this.allMembers() ?? [];
    const people = this.applicants().open.map(({ contact }) => contact);
    const undecidedPeople = people.filter(({ userAccountId }) => !this.decisionsById().has(userAccountId));
    return new Map(
      people.map((person) => [person.userAccountId, findExistingChild(person, members, undecidedPeople)]),
    );
  });
  /** For each adult applicant's id, the child in the club who has the same name. */
  protected readonly childrenWithSameName = computed(() => {
    const members = this.allMembers() ?? [];
    return new Map(
      this.applicants().open.map(({ contact }) => [
        contact.userAccountId,
        findChildWithSameName(contact, members),
      ]),
    );
  });
  protected readonly ageOf = ageOf;
  protected readonly isWaiting = isWaiting;
  protected readonly lacksBirthday = hasUnknownBirthday;
  protected readonly declinedContacts = computed(() => this.filterBySection(this.applicants().declined));
  protected readonly refundablePayments = inject(DeclinedPaymentsService).refundablePaymentsOf(() => {
    const isDeclined = ({ userAccountId, address }: Contact) =>
      this.decisionsById().get(userAccountId) === 'decline' || !!address.waitingData?.declinedById;
    return (this.waitingPeople() ?? []).filter(isDeclined);
  });

  /** The state of the applicants' forms. Undefined until it is loaded. */
  protected readonly forms = signal<ApplicantForms | undefined>(undefined);
  /** The state of each applicant's form. Undefined if the club has no forms to sign. */
  protected readonly formStates = computed(() => {
    const forms = this.forms();
    return typeof forms === 'object' ? forms : undefined;
  });
  /** The data that wasn't loaded in time. Its space is reserved, so that the cards don't move when it arrives. */
  protected readonly missingData = signal({ sections: false, forms: false });
  protected readonly onDesktop = innerWidth > 768;
  /**
   * True while an applicant's page covers the list. The list must not be loaded again when this page is closed, because
   * the cards would move.
   */
  private isApplicantPageOpen = false;

  /** Loads the list, and forgets the decisions that were made in the old one. */
  protected readonly loading = new Task(async () => {
    const user = this.account.getCurrentUser();
    // The address book is needed to find applicants who are already members.
    const membersLoaded = this.addressBook.waitForAllMembers();
    this.labels.reloadWaitingList();
    const waitingPeople = await firstValueFrom(this.labels.getWaitingRoomUsers(user));
    const hasApplicants = waitingPeople.length > 0;
    // The list is also empty if it couldn't be loaded.
    const isListLoaded = hasApplicants || (await this.labels.hasLoadedWaitingList());
    this.hasFailed.set(!isListLoaded);
    // If loading has failed, the previous list stays visible.
    if (!isListLoaded) return;

    const detailsLoaded = this.loadFamiliesAndForms(waitingPeople);
    if (!this.isLoaded()) {
      // This data appears above the buttons. It is loaded first, because the buttons would otherwise move while
      // somebody is about to tap them.
      const labelsLoaded = firstDefinedValue(this.labels.currentContactLabels);
      const dataAboveButtons = [detailsLoaded, labelsLoaded, hasApplicants && membersLoaded];
      await withTimeout(Promise.all(dataAboveButtons), EXTRA_DATA_TIMEOUT_MS);
      this.missingData.set({ sections: !this.allLabels(), forms: !this.forms() });
    }
    this.waitingPeople.set(waitingPeople);
    this.decisionsById.set(new Map());
    this.acceptedPeople.clear();
    this.newApplicantCount.set(0);
    await detailsLoaded;
  });

  /** Loads the applicants' families and the state of their forms. */
  private async loadFamiliesAndForms(waitingPeople: readonly Contact[]): Promise<void> {
    const relativeIds = waitingPeople.flatMap((person) => [
      ...guardianIdsOf(person, person.addressBookId),
      ...dependantIdsOf(person, person.addressBookId),
    ]);
    await Promise.allSettled([
      // The guardians may have written a message to the club since they registered.
      this.addressBook.getMissingContactList([...new Set(relativeIds)]),
      waitingPeople.length ? this.loadForms() : undefined,
    ]);
  }

  private async loadForms(): Promise<void> {
    const forms = await this.applicantForms.loadFormStates();
    if (forms) {
      this.forms.set(forms);
    }
  }
  protected readonly saveDecision = new Task((contact: Contact, decision: 'accept' | 'decline' | 'return') =>
    this.decide(contact, decision),
  );

  constructor() {
    const socket = inject(WebsocketService);
    // Until the list is loaded, it needs no updates.
    const isLoaded = () => this.isLoaded();
    socket
      .pushes('acceptedUser')
      .pipe(filter(isLoaded), takeUntilDestroyed())
      .subscribe(({ contact }) => this.applyDecisionAbout(contact));
    socket
      .pushes('registration')
      .pipe(filter(isLoaded), takeUntilDestroyed())
      .subscribe(() => void this.countNewApplicants());
    socket.reconnected
      .pipe(filter(isLoaded), takeUntilDestroyed())
      .subscribe(() => void this.loadMissedDecisions());
  }

  async ionViewWillEnter(): Promise<void> {
    const hasReturnedFromApplicant = this.isApplicantPageOpen;
    if (hasReturnedFromApplicant) {
      this.isApplicantPageOpen = false;
      return;
    }

    const isAllowed = await this.rights.hasAnyRight('canManageMembers');
    if (isAllowed) {
      await this.loading.run();
    } else if (this.inModal()) {
      await this.closeModal();
    } else {
      await this.navigation.navigateRoot('/app/dashboard');
    }
  }

  private async closeModal(): Promise<void> {
    const modal = await this.modalController.getTop();
    await modal?.dismiss();
  }

  ngOnDestroy(): void {
    clearTimeout(this.timer);
  }

  private filterBySection(applicants: Applicant[]): Applicant[] {
    const sectionId = this.selectedSectionId();
    if (sectionId === ALL_SECTIONS) return applicants;
    return applicants.filter((applicant) => isApplicantInSection(sectionId, applicant, this.contactLabels()));
  }

  protected selectSection(id: number, { currentTarget }: Event): void {
    this.chosenSectionId.set(id);
    const button = currentTarget as HTMLElement;
    button.scrollIntoView({ behavior: 'smooth', inline: 'center', block: 'nearest' });
  }

  /** Loads the list again. This is possible once a minute. */
  protected async refreshList(): Promise<void> {
    if (this.waitBeforeRefresh()) return;

    this.waitBeforeRefresh.set(true);
    this.timer = setTimeout(() => this.waitBeforeRefresh.set(false), MINUTE_MS);
    await this.loading.run();
  }

  protected async usefulSearches(event: Event): Promise<void> {
    await this.moreInfo.moreInfo(event, {
      heading: 'waitingRoom.searches',
      message: 'waitingRoom.searchesHelp',
    });
  }

  /** Opens the page of an applicant. */
  protected async reviewContact(contact: Contact): Promise<void> {
    const updateContact = (changedContact: Contact) => this.applyDecisionAbout(changedContact);
    if (this.inModal() && this.stack) {
      this.isApplicantPageOpen = true;
      await this.stack.push(await memberProfile(), { contact, updateContact });
    } else {
      await this.modals.open(memberProfile, { contact, inModal: true, updateContact }, sidePanel);
    }
  }

  /** Applies what was changed on the applicant's page, or decided by another administrator. */
  private applyDecisionAbout(changedPerson: Contact): void {
    const { userAccountId } = changedPerson;
    const decision = decisionAbout(changedPerson);
    const wasDeclined = this.applicants().declined.some(
      ({ contact }) => contact.userAccountId === userAccountId,
    );
    const isStillDeclined = wasDeclined && decision === 'decline';
    if (isStillDeclined) return;

    // Somebody may have corrected the details of an applicant who is still waiting.
    if (wasDeclined || !decision) {
      this.updateWaitingPeople([changedPerson]);
    }
    if (decision) {
      this.rememberDecision([changedPerson], decision);
    } else {
      this.forgetDecisions([changedPerson]);
    }
    this.updateApplicantCount();
  }

  private updateWaitingPeople(changedPeople: readonly Contact[]): void {
    const changedById = new Map(changedPeople.map((person) => [person.userAccountId, person]));
    this.waitingPeople.update((waitingPeople) =>
      waitingPeople?.map((person) => changedById.get(person.userAccountId) ?? person),
    );
  }

  /**
   * Counts new applicants, but doesn't add them to the list. Otherwise the cards would move while somebody is about to
   * tap them.
   */
  private async countNewApplicants(): Promise<Contact[]> {
    const listedIds = new Set(this.waitingPeople()?.map(({ userAccountId }) => userAccountId));
    const user = this.account.getCurrentUser();
    const latestPeople = await firstValueFrom(this.labels.getWaitingRoomUsers(user));
    const newPeople = latestPeople.filter(({ userAccountId }) => !listedIds.has(userAccountId));
    this.newApplicantCount.set(newPeople.length);
    return latestPeople;
  }

  /** Applies decisions that other administrators have made while there was no connection. */
  private async loadMissedDecisions(): Promise<void> {
    this.labels.reloadWaitingList();
    const latestPeople = await this.countNewApplicants();
    const isListLoaded = await this.labels.hasLoadedWaitingList();
    if (!isListLoaded) return;

    const latestById = new Map(latestPeople.map((person) => [person.userAccountId, person]));
    for (const { userAccountId } of this.waitingPeople() ?? []) {
      if (this.decisionsById().has(userAccountId)) continue;

      const person = latestById.get(userAccountId) ?? (await this.addressBook.reloadContact(userAccountId));
      const isDecided = !!person && (!isWaiting(person) || !!person.address.waitingData?.declinedById);
      if (person && isDecided) {
        this.applyDecisionAbout(person);
      }
    }
  }

  private async decide(contact: Contact, decision: 'accept' | 'decline' | 'return'): Promise<void> {
    if (decision === 'return') {
      const isSure = await this.alerts.confirm('waitingRoom.addBack', 'waitingRoom.addBackMsg', 'Yes', 'No');
      if (!isSure) return;
    }

    const decidedPeople = await this.decisions.decide(contact, decision);
    if (!decidedPeople) return;

    if (decision === 'return') {
      this.updateWaitingPeople(decidedPeople);
    } else {
      this.rememberDecision(decidedPeople, decision);
    }
    this.updateApplicantCount();
    if (decision === 'accept') {
      const [acceptedApplicant] = decidedPeople;
      await this.teams.offerToChooseTeams(acceptedApplicant);
    } else if (decision === 'decline') {
      // The email to the applicant gives no reason.
      void this.toasts.presentToast('waitingRoom.explainDecline');
    }
  }

  private rememberDecision(people: readonly Contact[], decision: 'accept' | 'decline'): void {
    const decisionsById = new Map(this.decisionsById());
    for (const person of people) {
      decisionsById.set(person.userAccountId, decision);
      if (decision === 'accept') {
        this.acceptedPeople.set(person.userAccountId, person);
      }
    }
    this.decisionsById.set(decisionsById);
  }

  private forgetDecisions(people: readonly Contact[]): void {
    const decisionsById = new Map(this.decisionsById());
    for (const { userAccountId } of people) {
      decisionsById.delete(userAccountId);
    }
    this.decisionsById.set(decisionsById);
  }

  /** Updates the number of applicants in the menu, as soon as the address book has the decision. */
  private updateApplicantCount(): void {
    setTimeout(() => void this.notifications.waitingRoomCheck(), ADDRESS_BOOK_DELAY_MS);
  }

  /** Merges the two entries of a child whom both parents have registered. */
  protected readonly mergeChild = new Task(async (applicant: Contact, member: Contact) => {
    const guardianNames = this.families().get(applicant.userAccountId)?.guardians ?? '';
    const values = { name: member.firstName, names: guardianNames };
    const text = (key: string) => this.language.text(`waitingRoom.same.${key}`, values);
    const isSure = await this.alerts.confirm(text('header'), text('message'), text('yes'));
    if (!isSure) return;

    const parents = await this.decisions.mergeDuplicateChild(applicant, member);
    if (!parents) return;

    void this.toasts.presentToast(text('done'));
    await this.loading.run();
    this.updateApplicantCount();
  });

  /** Only one decision can be made at a time, because two of them could concern the same family. */
  protected readonly isDeciding = computed(() => this.saveDecision.running() || this.mergeChild.running());

  protected readonly undoDecision = new Task(async (contact: Contact) => {
    const isAccepted = this.decisionsById().get(contact.userAccountId) === 'accept';
    const waitingAgain = isAccepted
      ? await this.undoAcceptance(contact)
      : await this.decisions.decide(contact, 'return');
    if (!waitingAgain) return;

    this.forgetDecisions(waitingAgain);
    this.updateApplicantCount();
  });

  /**
   * Undoes an acceptance. This includes the guardians who were accepted with the child, unless they have another
   * accepted child.
   */
  private async undoAcceptance(applicant: Contact): Promise<Contact[] | false> {
    const { userAccountId, addressBookId } = applicant;
    const hasOtherAcceptedChild = (guardian: Contact) =>
      dependantIdsOf(guardian, addressBookId).some(
        (id) => id !== userAccountId && this.decisionsById().get(id) === 'accept',
      );
    const waitingById = new Map(this.waitingPeople()?.map((person) => [person.userAccountId, person]));
    const guardians = guardianIdsOf(applicant, addressBookId)
      .flatMap((id) => waitingById.get(id) ?? this.acceptedPeople.get(id) ?? [])
      .filter((guardian) => !hasOtherAcceptedChild(guardian));
    const family = [applicant, ...guardians];
    for (const person of family) {
      const waitingData = person.address.waitingData ?? undefined;
      const isWaitingAgain = await this.profiles.makeWaiting(person, waitingData);
      if (!isWaitingAgain) return false;
    }
    return family;
  }

  /** Writes an email to an applicant. If they haven't sent their form yet, the person can also remind them of it. */
  protected async emailApplicant(applicant: Contact): Promise<void> {
    const hasDeclarations = !!this.formStates();
    const hasOnlyOtherQuestions = this.forms() === 'noDeclarations';
    const usesForm = hasDeclarations || hasOnlyOtherQuestions;
    const hasSentForm = !!this.formStates()?.has(applicant.userAccountId);
    if (usesForm && !hasSentForm) {
      const choice = await this.applicantForms.askWhatToSend(applicant);
      if (choice !== 'email') return;
    }
    await this.contacting.doEmailTracked(applicant);
  }

  /** Explains the state of an applicant's form. */
  protected async explainReg(event: Event, { userAccountId }: Contact): Promise<void> {
    const formState = this.formStates()?.get(userAccountId) ?? 'unsigned';
    await this.moreInfo.moreInfo(event, {
      heading: `waitingRoom.form.${formState}`,
      message: `waitingRoom.form.${formState}Text`,
    });
  }

  protected async openInMembersCenter(): Promise<void> {
    if (this.inModal()) {
      await this.closeModal();
    }
    await this.navigation.navigateForward('/app/manage/membersCenter/waiting');
  }
}

/** What the club has decided about an applicant. Undefined if they are still waiting. */
function decisionAbout({ address }: Contact): 'accept' | 'decline' | undefined {
  if (address.acceptedById > 0) return 'accept';
  return address.waitingData?.declinedById ? 'decline' : undefined;
}
