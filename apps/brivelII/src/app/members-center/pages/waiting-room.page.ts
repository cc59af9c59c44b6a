import { Component, computed, inject, input, type OnDestroy, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AddContactService } from '@app/contacts/data/add-contact.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { MemberContactService } from '@app/member/data/member-contact.service';
import { MemberProfileService } from '@app/member/data/member-profile.service';
import { TeamQuestionService } from '@app/member/data/team-question.service';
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
import { dependantIdsOf, guardianIdsOf, isWaiting, labelsById } from '@common/members';
import { MINUTE_MS } from '@common/time';
import { withTimeout } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import { IonNav } from '@ionic/angular/ion-nav';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { filterByAge } from '../data/age-search';
import { type ApplicantForms, ApplicantFormsService } from '../data/applicant-forms.service';
import {
  type Applicant,
  describeFamily,
  findExistingChild,
  groupApplicants,
  hasUnknownBirthday,
  isApplicantInSection,
} from '../data/applicants';
import { DeclinedPaymentsService } from '../data/declined-payments.service';
import { WaitingDecisionService } from '../data/waiting-decision.service';

/** How long the list waits for additional data about the applicants, in milliseconds. */
const EXTRA_DATA_TIMEOUT_MS = 3000;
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
  private readonly decisions = inject(WaitingDecisionService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly ns = inject(NotificationService);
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
    const id = this.chosenSectionId();
    return this.sectionContactLabels().some(({ contactLabelId }) => contactLabelId === id)
      ? id
      : ALL_SECTIONS;
  });
  protected readonly currentParam = signal('');
  protected readonly canInvite = computed(() => this.rights.rights().canManageMembers);
  protected readonly showDeclined = signal(false);
  protected readonly waitBeforeRefresh = signal(false);
  private timer?: ReturnType<typeof setTimeout>;

  protected readonly waitingRoomUsers = computed(() => {
    const shown = this.filterBySection(this.applicants().open);
    const found = filterByAge(
      shown.map(({ contact }) => contact),
      this.currentParam(),
      (text) => {
        const day = this.dates.fromFormat(text, 'd/MM/yyyy');
        return day.isValid ? day.toMillis() : 0;
      },
    );
    const kept = new Set(found);
    return shown.filter(({ contact }) => kept.has(contact));
  });
  protected readonly families = computed(() => {
    this.allMembers();
    return new Map(
      this.applicants().open.map(({ contact }) => [
        contact.userAccountId,
        describeFamily(contact, (id) => this.addressBook.getContactSync(id)),
      ]),
    );
  });
  /** For each applicant's id, the existing member who seems to be the same child. */
  protected readonly existingChildren = computed(() => {
    const members = this.allMembers() ?? [];
    const open = this.applicants().open.map(({ contact }) => contact);
    const undecided = open.filter(({ userAccountId }) => !this.decisionsById().has(userAccountId));
    return new Map(open.map((one) => [one.userAccountId, findExistingChild(one, members, undecided)]));
  });
  protected readonly isWaiting = isWaiting;
  protected readonly lacksBirthday = hasUnknownBirthday;
  protected readonly declinedContacts = computed(() => this.filterBySection(this.applicants().declined));
  protected readonly refundablePayments = inject(DeclinedPaymentsService).refundablePaymentsOf(() =>
    (this.waitingPeople() ?? []).filter(
      ({ userAccountId, address }) =>
        this.decisionsById().get(userAccountId) === 'decline' || !!address.waitingData?.declinedById,
    ),
  );

  /** The state of the applicants' forms. Undefined until it is loaded. */
  protected readonly forms = signal<ApplicantForms | undefined>(undefined);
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

  protected readonly loading = new Task(async () => {
    const user = this.account.getCurrentUser();
    // The address book is needed to find applicants who are already members.
    const book = this.addressBook.waitForAllMembers();
    this.labels.reloadWaitingList();
    const found = await firstValueFrom(this.labels.getWaitingRoomUsers(user));
    const isTold = found.length > 0 || (await this.labels.hasLoadedWaitingList());
    this.hasFailed.set(!isTold);
    // If loading has failed, the previous list stays visible.
    if (!isTold) return;

    const guardians = found.flatMap((one) => guardianIdsOf(one, one.addressBookId));
    const told = Promise.allSettled([
      // The guardians may have written a message to the club since they registered.
      this.addressBook.getMissingContactList([...new Set(guardians)]),
      found.length &&
        this.applicantForms.loadFormStates().then((forms) => this.forms.set(forms ?? this.forms())),
    ]);
    // This data appears above the buttons. It is loaded first, because the buttons would otherwise move while somebody
    // is about to tap them.
    const above = [told, firstDefinedValue(this.labels.currentContactLabels), found.length && book];
    if (!this.isLoaded()) {
      await withTimeout(Promise.all(above), EXTRA_DATA_TIMEOUT_MS);
    }
    if (!this.isLoaded()) {
      this.missingData.set({ sections: !this.allLabels(), forms: !this.forms() });
    }
    this.waitingPeople.set(found);
    this.decisionsById.set(new Map());
    this.acceptedPeople.clear();
    this.newApplicantCount.set(0);
    await told;
  });
  protected readonly saveDecision = new Task((contact: Contact, decision: 'accept' | 'decline' | 'return') =>
    this.decide(contact, decision),
  );

  constructor() {
    const socket = inject(WebsocketService);
    socket
      .pushes('acceptedUser')
      .pipe(takeUntilDestroyed())
      .subscribe(({ contact }) => this.isLoaded() && this.updateContact(contact));
    socket
      .pushes('registration')
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.isLoaded() && void this.countNewApplicants());
    socket.reconnected
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.isLoaded() && void this.loadMissedDecisions());
  }

  async ionViewWillEnter(): Promise<void> {
    if (this.isApplicantPageOpen) {
      this.isApplicantPageOpen = false;
      return;
    }
    if (await this.rights.hasAnyRight('canManageMembers')) {
      await this.loading.run();
    } else if (this.inModal()) {
      await (await this.modalController.getTop())?.dismiss();
    } else {
      await this.navigation.navigateRoot('/app/dashboard');
    }
  }

  ngOnDestroy(): void {
    clearTimeout(this.timer);
  }

  private filterBySection(applicants: Applicant[]): Applicant[] {
    const section = this.selectedSectionId();
    return section === ALL_SECTIONS
      ? applicants
      : applicants.filter((applicant) => isApplicantInSection(section, applicant, this.contactLabels()));
  }

  protected selectSection(id: number, { currentTarget }: Event): void {
    this.chosenSectionId.set(id);
    (currentTarget as HTMLElement).scrollIntoView({ behavior: 'smooth', inline: 'center', block: 'nearest' });
  }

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

  protected async reviewContact(contact: Contact): Promise<void> {
    const updateContact = (changed: Contact) => this.updateContact(changed);
    if (this.inModal() && this.stack) {
      this.isApplicantPageOpen = true;
      await this.stack.push(await memberProfile(), { contact, updateContact });
      return;
    }
    await this.modals.open(memberProfile, { contact, inModal: true, updateContact }, sidePanel);
  }

  /** Applies a decision that was made on the applicant's page, or by another administrator. */
  private updateContact(changed: Contact): void {
    const { userAccountId, address } = changed;
    const isIt = ({ userAccountId: id }: Contact) => id === userAccountId;
    const decision =
      address.acceptedById > 0 ? 'accept' : address.waitingData?.declinedById ? 'decline' : undefined;
    const wasDeclined = this.applicants().declined.some(({ contact }) => isIt(contact));
    if (wasDeclined && decision === 'decline') return;

    // The applicant is no longer declined, so their card returns to the list.
    if (wasDeclined) {
      this.waitingPeople.update((waiting) => waiting?.map((one) => (isIt(one) ? changed : one)));
    }
    const others = [...this.decisionsById()].filter(([id]) => id !== userAccountId);
    this.decisionsById.set(new Map(decision ? [...others, [userAccountId, decision]] : others));
    if (decision === 'accept') {
      this.acceptedPeople.set(userAccountId, changed);
    }
    this.updateApplicantCount();
  }

  /**
   * Counts new applicants, but doesn't add them to the list. Otherwise the cards would move while somebody is about to
   * tap them.
   */
  private async countNewApplicants(): Promise<Contact[]> {
    const known = new Set(this.waitingPeople()?.map(({ userAccountId }) => userAccountId));
    const user = this.account.getCurrentUser();
    const waiting = await firstValueFrom(this.labels.getWaitingRoomUsers(user));
    this.newApplicantCount.set(waiting.filter(({ userAccountId }) => !known.has(userAccountId)).length);
    return waiting;
  }

  private async loadMissedDecisions(): Promise<void> {
    this.labels.reloadWaitingList();
    const waiting = new Map((await this.countNewApplicants()).map((one) => [one.userAccountId, one]));
    if (!(await this.labels.hasLoadedWaitingList())) return;
    for (const { userAccountId: id } of this.waitingPeople() ?? []) {
      if (this.decisionsById().has(id)) continue;
      const found = waiting.get(id) ?? (await this.addressBook.getMissingContact(id, true))[0];
      if (found && (!isWaiting(found) || found.address.waitingData?.declinedById)) {
        this.updateContact(found);
      }
    }
  }

  private async decide(contact: Contact, decision: 'accept' | 'decline' | 'return'): Promise<void> {
    if (
      decision === 'return' &&
      !(await this.alerts.confirm('waitingRoom.addBack', 'waitingRoom.addBackMsg', 'Yes', 'No'))
    )
      return;

    const changed = await this.decisions.decide(contact, decision);
    if (!changed) return;

    const family = new Map(changed.map((one) => [one.userAccountId, one]));
    if (decision === 'return') {
      this.waitingPeople.update((waiting) => waiting?.map((one) => family.get(one.userAccountId) ?? one));
    } else {
      this.decisionsById.update(
        (decided) => new Map([...decided, ...[...family.keys()].map((id) => [id, decision] as const)]),
      );
      if (decision === 'accept') {
        for (const one of changed) {
          this.acceptedPeople.set(one.userAccountId, one);
        }
      }
    }
    this.updateApplicantCount();
    if (decision === 'accept') {
      await this.teams.ask(changed[0]);
    }
  }

  /** Updates the number of applicants. This waits for a second, until the address book has the decision. */
  private updateApplicantCount(): void {
    setTimeout(() => void this.ns.waitingRoomCheck(), 1000);
  }

  /** Merges the two entries of a child whom both parents have registered. */
  protected readonly mergeChild = new Task(async (contact: Contact, member: Contact) => {
    const names = this.families().get(contact.userAccountId)?.guardians ?? '';
    const text = (key: string) =>
      this.language.text(`waitingRoom.same.${key}`, { name: member.firstName, names });
    if (!(await this.alerts.confirm(text('header'), text('message'), text('yes')))) return;

    const parents = await this.decisions.mergeDuplicateChild(contact, member);
    if (!parents) return;

    void this.toasts.presentToast(text('done'));
    await this.loading.run();
    this.updateApplicantCount();
  });

  /** Only one decision can be made at a time, because two of them could concern the same family. */
  protected readonly isDeciding = computed(() => this.saveDecision.running() || this.mergeChild.running());

  protected readonly undoDecision = new Task(async (contact: Contact) => {
    const isIn = this.decisionsById().get(contact.userAccountId) === 'accept';
    const back = isIn ? await this.undoAcceptance(contact) : await this.decisions.decide(contact, 'return');
    if (!back) return;

    const ids = new Set(back.map(({ userAccountId }) => userAccountId));
    this.decisionsById.update((decided) => new Map([...decided].filter(([id]) => !ids.has(id))));
    this.updateApplicantCount();
  });

  /**
   * Undoes an acceptance. This includes the guardians who were accepted with the child, unless they have another
   * accepted child.
   */
  private async undoAcceptance(contact: Contact): Promise<Contact[] | false> {
    const { userAccountId, addressBookId } = contact;
    const waited = new Map(this.waitingPeople()?.map((known) => [known.userAccountId, known]));
    const stays = (parent: Contact) =>
      dependantIdsOf(parent, addressBookId).some(
        (id) => id !== userAccountId && this.decisionsById().get(id) === 'accept',
      );
    const parents = guardianIdsOf(contact, addressBookId)
      .flatMap((id) => waited.get(id) ?? this.acceptedPeople.get(id) ?? [])
      .filter((parent) => !stays(parent));
    const family = [contact, ...parents];
    for (const person of family) {
      if (!(await this.profiles.makeWaiting(person, person.address.waitingData ?? undefined))) return false;
    }
    return family;
  }

  protected async emailApplicant(contact: Contact): Promise<void> {
    const forms = this.forms();
    const hasForm = this.formStates() || forms === 'noDeclarations';
    const isMissing = hasForm && !this.formStates()?.has(contact.userAccountId);
    if (isMissing && !(await this.applicantForms.askWhatToSend(contact))) return;
    await this.contacting.doEmailTracked(contact);
  }

  protected async explainReg(event: Event, contact: Contact): Promise<void> {
    const state = this.formStates()?.get(contact.userAccountId) ?? 'unsigned';
    await this.moreInfo.moreInfo(event, {
      heading: `waitingRoom.form.${state}`,
      message: `waitingRoom.form.${state}Text`,
    });
  }

  protected async openInMembersCenter(): Promise<void> {
    if (this.inModal()) {
      await (await this.modalController.getTop())?.dismiss();
    }
    await this.navigation.navigateForward('/app/manage/membersCenter/waiting');
  }
}
