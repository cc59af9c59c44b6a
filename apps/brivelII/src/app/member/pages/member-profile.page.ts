import { Component, computed, effect, inject, input, linkedSignal, viewChild } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import { DragScrollDirective } from '@app/shared/directives/drag-scroll.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { PhonePipe } from '@app/shared/pipes/phone.pipe';
import { Task } from '@app/shared/task';
import { guardianIdsOf, isLive } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { MemberDataComponent } from '../components/member-data.component';
import { MemberDetailsComponent } from '../components/member-details.component';
import { UserTimelineComponent } from '../components/user-timeline.component';
import { describeFamilyOfApplicant } from '../data/applicants';
import { DeclinedPaymentsService } from '../data/declined-payments.service';
import { MemberContactService } from '../data/member-contact.service';
import { MemberViewService } from '../data/member-view.service';
import { TeamQuestionService } from '../data/team-question.service';
import { WaitingDecisionService, type WaitingDecision } from '../data/waiting-decision.service';
import { editContact } from '../member.screens';

type Section = 'profile' | 'emergency' | 'memberInfo' | 'timeline';

/**
 * Shows somebody who has asked to join the club, so that an administrator can decide about it. Returns the member when it
 * closes.
 */
@Component({
  selector: 'app-member-profile',
  imports: [
    ionic,
    ModalHeadComponent,
    DateTimePipe,
    DragScrollDirective,
    MemberDataComponent,
    MemberDetailsComponent,
    PhonePipe,
    TranslatePipe,
    UserImageComponent,
    UserTimelineComponent,
  ],
  providers: [MemberViewService],
  templateUrl: './member-profile.page.html',
  styleUrl: './member-profile.page.css',
})
export class MemberProfileComponent extends ModalScreen<Contact> {
  protected readonly view = inject(MemberViewService);
  private readonly alerts = inject(AlertsService);
  private readonly modals = inject(ModalService);
  private readonly paneMessages = inject(PaneMessagesService);
  protected readonly contacting = inject(MemberContactService);
  protected readonly roles = inject(RoleNamesService);
  protected readonly decisions = inject(WaitingDecisionService);
  private readonly teams = inject(TeamQuestionService);
  private readonly stack = inject(IonNav, { optional: true });

  readonly contact = input.required<Contact>();
  /** True if the page is a modal, and false if it is part of a stack of pages. */
  readonly inModal = input<boolean>();
  /** True if the page is open beside the table of all members. */
  readonly isMC = input<boolean>();
  /** Called after every change, for pages that don't wait until the member's profile closes. */
  readonly updateContact = input<(contact: Contact) => unknown>();

  private readonly timeline = viewChild(UserTimelineComponent);
  /** The member on this page. It is also set after a decision, because the address book is updated a moment later. */
  protected readonly member = linkedSignal(() => this.view.contact() ?? this.contact());
  protected readonly waitingData = computed(() => this.member().address.waitingData ?? undefined);
  /** The names of the applicant's dependants, and the message that the family has written to the club. */
  protected readonly family = computed(() => {
    const relatives = [...this.view.guardians(), ...this.view.dependants()];
    if (!this.waitingData()) return undefined;

    const findRelative = (id: number) => relatives.find(({ userAccountId }) => userAccountId === id);
    return describeFamilyOfApplicant(this.member(), findRelative);
  });
  /** The names of the team that the member has asked for, and of those that they are on. */
  protected readonly groupToJoin = computed(() => {
    const labels = this.view.contactLabels() ?? [];
    const requestedTeamId = Number(this.waitingData()?.groupToJoin) || 0;
    const currentTeams = this.member().addressLabels.filter(isLive);
    const teamIds = new Set([requestedTeamId, ...currentTeams.map(({ contactLabelId }) => contactLabelId)]);
    return [...teamIds].flatMap(
      (teamId) => labels.find(({ contactLabelId }) => contactLabelId === teamId)?.name ?? [],
    );
  });
  protected readonly isPlayer = computed(() =>
    this.member().addressLabels.some((place) => isLive(place) && place.clubRole.isPlayer),
  );
  protected readonly joinRequestState = computed<'waiting' | 'accepted' | 'declined' | undefined>(() => {
    const waitingData = this.waitingData();
    if (!waitingData) return undefined;
    if (waitingData.declinedById) return 'declined';
    return this.member().address.acceptedById > 0 ? 'accepted' : 'waiting';
  });

  /** What the club has to pay back to a declined member. */
  protected readonly refundablePayments = inject(DeclinedPaymentsService).refundablePaymentsOf(() =>
    this.joinRequestState() === 'declined' ? [this.member()] : [],
  );

  /** Whether the club has questions for the member. If not, the profile and the history are shown below each other. */
  protected readonly hasQuestions = computed(() => !!this.view.answers()?.length);
  protected readonly sections = computed(() => {
    const sections: Section[] = ['profile'];
    if (this.view.hasEmergency()) {
      sections.push('emergency');
    }
    sections.push('memberInfo');
    if (this.view.isVoucherAdministrator()) {
      sections.push('timeline');
    }
    return sections;
  });
  protected readonly currentSection = linkedSignal<Contact, Section>({
    source: this.contact,
    computation: () => 'profile',
  });
  /** The member's guardians, with their relationship to the member. Some have no rights for the child. */
  protected readonly guardianDetails = computed(() => {
    const { userAccountId, addressBookId } = this.member();
    const idsWithRights = guardianIdsOf(this.member(), addressBookId);
    return this.view.guardians().map((guardian) => {
      const relation = guardian.dependants?.[addressBookId]?.[userAccountId];
      return {
        guardian,
        hasNoRights: !idsWithRights.includes(guardian.userAccountId),
        relationshipType: relation?.relationshipType ?? '',
      };
    });
  });

  /** The guardian who gets the club's emails for a child. */
  protected readonly emailRecipient = computed(
    () => this.guardianDetails().find(({ hasNoRights }) => !hasNoRights)?.guardian,
  );

  constructor() {
    super();
    effect(() => {
      const contact = this.contact();
      this.view.fallbackContact.set(contact);
      this.view.adminView.set(true);
      this.view.contactId.set(contact.userAccountId);
    });
  }

  protected segmentChanged(section: unknown): void {
    this.currentSection.set(section as Section);
  }

  protected async doEmailTracked(): Promise<void> {
    const wasSentToMember = await this.contacting.doEmailTracked(this.member());
    const visibleTimeline = this.timeline();
    // A child's email goes to the guardian, whose history may be visible instead.
    if (visibleTimeline) {
      visibleTimeline.reLoadTimeline();
    } else if (wasSentToMember) {
      this.currentSection.set('timeline');
    }
  }

  /** Accepts or declines the member, or returns them to the waiting room. */
  protected readonly decide = new Task(async (decision: WaitingDecision) => {
    const decidedMembers = await this.decisions.decide(this.member(), decision);
    if (!decidedMembers) return;

    const [member] = decidedMembers;
    this.member.set(member);
    // Parents who are waiting are accepted or declined together with their child.
    for (const decidedMember of decidedMembers) {
      this.updateContact()?.(decidedMember);
    }
    if (decision === 'decline') return;

    await this.teams.offerToChooseTeams(member);
    this.reportMemberChange();
  });

  protected async returnToWaiting(): Promise<void> {
    const isSure = await this.alerts.confirm('waitingRoom.addBack', 'waitingRoom.addBackMsg', 'Yes', 'No');
    if (isSure) {
      await this.decide.run('return');
    }
  }

  /** Lets an administrator correct a mistake in the registration, such as a wrong birthday. */
  protected async editContact(): Promise<void> {
    await this.modals.open(editContact, { contactId: this.member().userAccountId }, sidePanel);
    this.reportMemberChange();
  }

  protected async editTeamsGroups(): Promise<void> {
    await this.teams.openTeamChoice(this.member(), { adminView: true });
    this.reportMemberChange();
  }

  protected override resultOnDismiss(): Contact | undefined {
    return this.inModal() ? this.member() : undefined;
  }

  protected async leave(): Promise<void> {
    if (this.isMC()) {
      this.paneMessages.rightBarMessages.next({ action: 'clearSelection' });
    }
    this.reportMemberChange();
    if (await this.stack?.canGoBack()) {
      await this.stack?.pop();
    }
  }

  /** Gives the page that has opened this one the member's current data. */
  private reportMemberChange(): void {
    this.updateContact()?.(this.member());
  }
}
