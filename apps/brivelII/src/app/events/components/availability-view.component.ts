import { NgTemplateOutlet } from '@angular/common';
import {
  afterNextRender,
  booleanAttribute,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  output,
  untracked,
} from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { isNothingFocused } from '@app/platform/data/physical-keyboard';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { deadlinePassed, freePlacesLeft, isCancelled, isSelected, isUpcoming } from '@common/events';
import { ageGroupOf, labelsById } from '@common/members';
import { withTimeout } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser, ResponseType } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventRightsService } from '../data/event-rights.service';
import { isContactPerson, uninvitedManagers } from '../data/invited';
import { KnownEventsService } from '../data/known-events.service';
import { simultaneousEvents } from '../data/simultaneous-events';
import { availabilityPopover, eventManagersList } from '../events.screens';

const answersByEventType: Record<EventFixture['eventType'], ResponseType[]> = {
  Fixture: ['Yes', 'No'],
  Training: ['Yes', 'Maybe', 'No'],
  Social: ['Yes', 'Maybe', 'No'],
};

const MAX_NOTE_LENGTH = 200;
const CLASH_TOAST_MS = 6000;
/** How long to wait for the club's members, who may include managers that aren't invited. */
const MEMBERS_TIMEOUT_MS = 5000;

/**
 * Shows whether a person is coming to an event, and lets them answer. Selected players can confirm that they will play.
 */
@Component({
  selector: 'app-availability-view',
  imports: [ionic, DateTimePipe, NgTemplateOutlet, TranslatePipe, UserImageComponent],
  templateUrl: './availability-view.component.html',
  styleUrl: './availability-view.component.css',
  host: {
    '[class.wide-row]': 'fillsRow()',
    '[class.labelled]': 'labelMe()',
    '[class.open]': 'inOpenEvent()',
  },
})
export class AvailabilityViewComponent {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly knownEvents = inject(KnownEventsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly popovers = inject(PopoverController);
  private readonly toasts = inject(ToastService);

  readonly contact = input.required<Contact | CurrentUser>();
  readonly event = input.required<EventFixture>();
  /** Shows the person's portrait or name beside their answer. */
  readonly labelMe = input(false, { transform: booleanAttribute });
  /**
   * Set this after the deadline for answers. Then only managers can change them, but selected players can still confirm
   * that they will play.
   */
  readonly hideIfNotSelected = input(false);
  /** Shows only a small icon. A tap on it opens the buttons for an answer. */
  readonly compact = input(false, { transform: booleanAttribute });
  /** Set this on the event's own page. It always shows all possible answers, and marks the current one. */
  readonly inOpenEvent = input(false, { transform: booleanAttribute });
  /** Emits the answer that the person has just given. */
  readonly update = output<ResponseType>();

  protected readonly buttonIcons = {
    Yes: 'checkmark-circle',
    Maybe: 'help-circle-outline',
    No: 'close-circle-outline',
  } as const;
  protected readonly answerIcons = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;

  protected readonly isMe = computed(
    () => this.contact().userAccountId === this.eventRights.currentUser().userAccountId,
  );
  protected readonly nameParams = computed(() => ({ name: this.contact().firstName }));
  /**
   * The person's invitation with their answer. Undefined if they aren't invited, or if the invited people aren't loaded
   * yet.
   */
  protected readonly eventUser = computed(() => {
    const { userAccountId } = this.contact();
    const { eventUsersData, eventUserStatus } = this.event();
    const invitedUser = eventUsersData?.data.find((user) => user.userAccountId === userAccountId);
    if (invitedUser || !this.isMe()) return invitedUser;

    // Until the invited people are loaded, the event only contains the signed-in person's own record.
    return eventUserStatus ?? undefined;
  });
  protected readonly answer = computed(() => this.eventUser()?.responseType ?? undefined);
  /** The day for which the person has answered, if the event was moved to another day. They are then asked again. */
  protected readonly outdatedAnswerDay = computed(() => {
    const canAnswerAgain = !!this.answer() && !this.hasEnded() && !this.cancelled();
    return canAnswerAgain ? this.eventUser()?.answeredFor : undefined;
  });
  protected readonly eventFull = computed(() => freePlacesLeft(this.event()) === 0);
  protected readonly options = computed(() => answersByEventType[this.event().eventType]);
  protected readonly inTeam = computed(
    () => this.event().eventType === 'Fixture' && isSelected(this.eventUser()),
  );
  protected readonly needsConfirmation = computed(() => {
    const asksForConfirmation = !!this.event().publishOptions?.confirmSelection;
    const isConfirmed = (this.eventUser()?.acknowledgedSelection ?? -1) > 0;
    return this.inTeam() && asksForConfirmation && !isConfirmed && !this.hasEnded();
  });
  protected readonly canAddNote = computed(() => {
    const allowsNotes = !!this.event().publishOptions?.noteOnAvailable;
    const hasValidAnswer = !!this.answer() && !this.outdatedAnswerDay();
    return allowsNotes && hasValidAnswer && !this.hasEnded() && !this.cancelled();
  });
  protected readonly cancelled = computed(() => isCancelled(this.event()));
  protected readonly needsPayment = computed(
    () => !!this.event().requiresPrepayment && !this.answer() && !this.eventUser()?.paid && !this.hasEnded(),
  );
  protected readonly needResponse = computed(
    () =>
      !!this.eventUser() &&
      !this.inTeam() &&
      !this.event().requiresPrepayment &&
      !this.answer() &&
      !this.hasEnded() &&
      !this.eventFull(),
  );
  protected readonly isClosed = computed(() => {
    if (this.cancelled()) return true;

    const isOnlyForManagers = this.hideIfNotSelected() && !this.inTeam();
    return isOnlyForManagers && !this.eventRights.canManage(this.event());
  });
  /**
   * Whether the deadline for answers has passed, so that only managers can still change the person's answer. False
   * after the event has begun.
   */
  protected readonly isTooLate = computed(
    () =>
      this.isClosed() &&
      !this.cancelled() &&
      isUpcoming(this.event(), this.dates.now()) &&
      !this.event().requiresPrepayment,
  );
  protected readonly showsAnswerButtons = computed(() => {
    if (this.isClosed()) return false;
    if (this.needResponse()) return true;

    const canChangeAnswer = !!this.answer() && !this.inTeam() && !this.hasEnded();
    return canChangeAnswer && (this.inOpenEvent() || !!this.outdatedAnswerDay());
  });
  /** Whether the person's answer is still loading. Placeholders for the buttons are shown until then. */
  protected readonly isAnswerLoading = computed(() => {
    const { eventUsersData, eventUserStatus, requiresPrepayment } = this.event();
    const isNotInvited = this.isMe() && eventUserStatus === null;
    const isKnown = !!this.eventUser() || !!eventUsersData || isNotInvited;
    return !isKnown && !requiresPrepayment && !this.isClosed() && !this.hasEnded();
  });
  /** Whether the answer needs a row of its own. If it is only a small icon, it stands beside the event. */
  protected readonly fillsRow = computed(() => {
    const hasButtons = this.showsAnswerButtons() || this.isAnswerLoading();
    const hasLargeButtons = hasButtons && !this.compact();
    return hasLargeButtons || this.needsConfirmation() || this.needsPayment() || this.inOpenEvent();
  });
  /** Whether to show the person's name above their answer. Some texts already contain the name. */
  protected readonly showsName = computed(() => {
    if (!this.labelMe() || !this.inOpenEvent()) return false;
    if (!this.eventUser()) return this.isAnswerLoading();
    if (this.needsConfirmation()) return false;

    // If the event is full or over, there is nothing to show for somebody who hasn't answered.
    return !!this.answer() || this.inTeam() || this.needsPayment() || this.showsAnswerButtons();
  });
  protected readonly namePrefix = computed(() => (this.labelMe() ? `${this.contact().firstName}: ` : ''));

  constructor() {
    effect(() => {
      const { eventFixtureId, eventUsersData } = this.event();
      const isAnswerUnknown = !eventUsersData && !this.eventUser() && !this.hasEnded();
      if (isAnswerUnknown) {
        untracked(() => this.events.getEventUserStats(eventFixtureId));
      }
    });
    this.moveFocusAfterAnswer();
  }

  /**
   * After an answer, its button disappears, so move the keyboard's focus to the next button. The service that usually
   * does this is loaded too late for home.
   */
  private moveFocusAfterAnswer(): void {
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const injector = inject(Injector);
    const focusNextButton = () => {
      if (isNothingFocused()) {
        element.querySelector<HTMLElement>('button:enabled')?.focus();
      }
    };
    effect(() => {
      // Reading these signals runs the effect again when the answer or the buttons change.
      this.answer();
      this.showsAnswerButtons();
      if (element.contains(document.activeElement)) {
        afterNextRender(focusNextButton, { injector });
      }
    });
  }

  protected async respondToEvent(tap: Event, responseType: ResponseType): Promise<void> {
    const currentAnswer = this.outdatedAnswerDay() ? undefined : this.answer();
    if (currentAnswer) {
      // A second tap on the same answer deletes it.
      const newAnswer = responseType === currentAnswer ? null : responseType;
      await this.changeStatus(tap, newAnswer);
      return;
    }

    stopTapPropagation(tap);
    const eventUser = this.eventUser();
    if (!eventUser || !(await this.canStillAnswer())) return;

    this.update.emit(responseType);
    await this.saveAnswer(eventUser, responseType);
  }

  private async saveAnswer(eventUser: EventUser, responseType: ResponseType | null): Promise<void> {
    const notifyOthers = true;
    const savedUser = await this.events.saveResponseToEvent(
      { ...eventUser, responseType, responseMessage: '' },
      notifyOthers,
    );
    if (savedUser?.responseType === 'Yes') {
      await this.mentionClashingEvent();
    }
  }

  /** Says if the person is already going to another event at the same time. */
  private async mentionClashingEvent(): Promise<void> {
    const { userAccountId } = this.contact();
    for (const otherEvent of simultaneousEvents(this.event(), this.knownEvents.events)) {
      const eventUsers = await this.events.loadInvitedOrStored(otherEvent.eventFixtureId);
      const eventUser = eventUsers.find((user) => user.userAccountId === userAccountId);
      const isComing = isSelected(eventUser) || eventUser?.responseType === 'Yes';
      if (isComing) {
        const textKey = this.isMe() ? 'event.clash.own' : 'event.clash.other';
        const eventName = otherEvent.opponent || otherEvent.title;
        const message = this.language.text(textKey, { ...this.nameParams(), event: eventName });
        await this.toasts.presentTimedToast(message, { duration: CLASH_TOAST_MS });
        return;
      }
    }
  }

  /** Opens the buttons for an answer, if only a small icon is shown. */
  protected async respondPop(tap: Event): Promise<void> {
    stopTapPropagation(tap);
    const inputs = { event: this.event(), contactArray: [this.contact()] };
    await this.modals.open(availabilityPopover, inputs, bottomSheet);
  }

  /** Changes the person's answer, or deletes it if `responseType` is null, after the person has confirmed this. */
  protected async changeStatus(tap: Event, responseType: ResponseType | null = null): Promise<void> {
    stopTapPropagation(tap);
    const eventUser = this.eventUser();
    if (!eventUser || this.hasEnded()) return;

    const { offline } = await this.offlineCheck.checkNow();
    if (offline || !(await this.canStillAnswer())) return;

    const confirmedAnswer = await this.confirmNewAnswer(responseType);
    if (confirmedAnswer === undefined) return;

    if (this.inTeam()) {
      await this.managerCheckAndAlert({ forSelection: true });
    } else {
      await this.saveAnswer(eventUser, confirmedAnswer);
    }
  }

  /**
   * Asks the person to confirm their new answer, or null to delete it. Returns undefined if they keep the current one.
   */
  private async confirmNewAnswer(newAnswer: ResponseType | null): Promise<ResponseType | null | undefined> {
    const isPossible = !!newAnswer || (await this.canDeleteAnswer());
    if (isPossible) {
      const isConfirmed = await this.confirmChange();
      return isConfirmed ? newAnswer : undefined;
    }

    const canDecline = this.answer() === 'Maybe' && !this.showsAnswerButtons();
    if (!canDecline) {
      void this.toasts.presentToast('event.fullStays');
      return undefined;
    }

    const isDeclined = await this.confirmDecline();
    return isDeclined ? 'No' : undefined;
  }

  /**
   * In a full event, people can only give up their place. Anybody else who deletes their answer couldn't answer again.
   */
  private async canDeleteAnswer(): Promise<boolean> {
    const hasPlace = this.answer() === 'Yes' || this.inTeam();
    if (hasPlace) return true;

    const isFull = await this.checkIfFull();
    return !isFull;
  }

  private confirmChange(): Promise<boolean> {
    const textKey = 'event.doYouWantToChange';
    const question = this.isMe()
      ? `${textKey}.${this.event().eventType}`
      : this.language.text(`${textKey}.other`, this.nameParams());
    return this.alerts.confirm(question, undefined, `${textKey}.yes`, `${textKey}.no`);
  }

  /** Returns whether all places are taken. Loads the answers first if they aren't known yet. */
  private async checkIfFull(): Promise<boolean> {
    const { eventFixtureId, eventUsersData, responseOptions } = this.event();
    const needsAnswers = !eventUsersData && !!responseOptions?.spaces;
    if (needsAnswers) {
      await this.events.getInviteData(eventFixtureId);
    }
    const event = this.events.findEvent(eventFixtureId) ?? this.event();
    return freePlacesLeft(event) === 0;
  }

  /** Tells the person that the event is full, and asks whether they want to answer "No". */
  private confirmDecline(): Promise<boolean> {
    const question = this.isMe()
      ? 'event.full.own'
      : this.language.text('event.full.other', this.nameParams());
    return this.alerts.confirm('event.full.header', question, 'event.full.no', 'event.full.keep');
  }

  /** Lets the person add a note for the manager. */
  protected async addNote(tap: Event): Promise<void> {
    stopTapPropagation(tap);
    const currentNote = this.eventUser()?.responseMessage ?? '';
    const field = { value: currentNote, attributes: { maxlength: MAX_NOTE_LENGTH } };
    const typedNote = await this.alerts.prompt('event.note', 'event.noteReaders', field, 'Save');
    const newNote = typedNote?.trim();
    // Somebody else may have answered for this person in the meantime.
    const eventUser = this.eventUser();
    if (!eventUser || newNote === undefined || newNote === currentNote) return;

    await this.events.saveResponseToEvent({ ...eventUser, responseMessage: newNote });
  }

  protected async confirmSelection(tap: Event): Promise<void> {
    stopTapPropagation(tap);
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return;

    const { eventFixtureId, startDate } = this.event();
    const isSaved = await this.events.acknowledgeSelection(eventFixtureId, this.contact().userAccountId);
    if (!isSaved) return;

    const day = this.dates.toFormat(startDate, 'cccc');
    const message = this.language.text('event.confirmMessage', { day });
    void this.alerts.showMessage('event.confirmedHeading', message);
    await this.mentionClashingEvent();
  }

  /** Shows the managers, because they can still enter an answer after the deadline. */
  protected async askManager(tap: Event): Promise<void> {
    stopTapPropagation(tap);
    await this.managerCheckAndAlert();
  }

  protected async contactManager(tap: Event): Promise<void> {
    stopTapPropagation(tap);
    await this.managerCheckAndAlert({ forSelection: true });
  }

  /**
   * Returns true if the signed-in person is a manager and may change the answer. Otherwise shows them whom to ask, or
   * where managers change the team.
   */
  private async managerCheckAndAlert({ forSelection = false } = {}): Promise<boolean> {
    if (!this.eventRights.canManage(this.event())) {
      await this.showManagersToAsk(forSelection);
      return false;
    }
    if (!forSelection) return true;

    void this.alerts.showMessage(
      'event.changeStatus.editSelection',
      'event.changeStatus.asManager',
      'event.changeStatus.ok',
    );
    return false;
  }

  private async showManagersToAsk(forSelection: boolean): Promise<void> {
    const event = this.event();
    const openPopover = await this.popovers.getTop();
    await openPopover?.dismiss();
    const child = this.isMe() ? undefined : this.contact().firstName;
    const managers = await this.loadManagersToAsk();
    await this.modals.open(eventManagersList, { event, managers, forSelection, child }, bottomSheet);
  }

  /** Returns true until the deadline, and for managers also after it. Other people are then told whom to ask. */
  private async canStillAnswer(): Promise<boolean> {
    const isBeforeDeadline = !deadlinePassed(this.event());
    if (isBeforeDeadline) return true;

    return this.managerCheckAndAlert();
  }

  private async loadManagersToAsk(): Promise<EventUser[]> {
    const { eventFixtureId, addressBookId, eventUsersData } = this.event();
    if (!eventUsersData) {
      await this.events.getInviteData(eventFixtureId);
    }
    // Read the event again, because it now contains its invited people.
    const event = this.events.findEvent(eventFixtureId) ?? this.event();
    if (!event.eventUsersData) return [];

    const { invited, missing } = this.eventUtils.checkInviteData(event, event.eventUsersData, addressBookId, {
      showGuardians: true,
    });
    const me = this.eventRights.currentUser();
    const canBeAsked = (user: EventUser) =>
      user.userAccountId !== me.userAccountId && isContactPerson(event, user);
    const missingManagers = await this.loadContacts(missing.filter(canBeAsked));
    const invitedManagers = [...invited.filter(canBeAsked), ...missingManagers];
    // Captains of junior teams are children, so don't tell adults to ask them.
    const canAsk = (contact?: Contact) => isChild(me) || !isChild(contact);
    const managers = invitedManagers.filter(({ contact }) => canAsk(contact));
    if (managers.length) return managers;

    await withTimeout(this.addressBook.waitForAllMembers(), MEMBERS_TIMEOUT_MS);
    const labels = labelsById(this.eventRights.allLabels() ?? []);
    const members = (this.eventRights.members() ?? []).filter(canAsk);
    return uninvitedManagers(event, members, labels);
  }

  /** Adds the contacts of people who aren't in the address book yet. Leaves out people who can't be found. */
  private async loadContacts(eventUsers: EventUser[]): Promise<EventUser[]> {
    const usersWithContacts = await Promise.all(
      eventUsers.map(async (eventUser) => {
        const [contact] = await this.addressBook.getMissingContact(eventUser.userAccountId);
        return contact ? [{ ...eventUser, contact }] : [];
      }),
    );
    return usersWithContacts.flat();
  }

  /** Whether the event is over, in the club's time zone. */
  protected hasEnded(): boolean {
    return this.eventUtils.hasEnded(this.event());
  }
}

/** Stops the tap here, so that it doesn't also open the event on whose card the answer is shown. */
function stopTapPropagation(tap: Event): void {
  tap.stopPropagation();
  tap.preventDefault();
}

function isChild(person: Partial<Contact> = {}): boolean {
  return ageGroupOf(person) === 'under18';
}
