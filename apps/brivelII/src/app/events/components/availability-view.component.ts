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
import { ageGroupOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser, ResponseType } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventRightsService } from '../data/event-rights.service';
import { isContactPerson } from '../data/invited';
import { availabilityPopover, eventManagersList } from '../events.screens';

const answersByEventType: Record<EventFixture['eventType'], ResponseType[]> = {
  Fixture: ['Yes', 'No'],
  Training: ['Yes', 'Maybe', 'No'],
  Social: ['Yes', 'Maybe', 'No'],
};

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
    const invited = eventUsersData?.data.find((user) => user.userAccountId === userAccountId);
    return invited ?? (this.isMe() ? (eventUserStatus ?? undefined) : undefined);
  });
  protected readonly answer = computed(() => this.eventUser()?.responseType ?? undefined);
  /** The day for which the person has answered, if the event was moved to another day. They are then asked again. */
  protected readonly outdatedAnswerDay = computed(() =>
    this.answer() && !this.hasEnded() && !this.cancelled() ? this.eventUser()?.answeredFor : undefined,
  );
  protected readonly eventFull = computed(() => freePlacesLeft(this.event()) === 0);
  protected readonly options = computed(() => answersByEventType[this.event().eventType]);
  protected readonly inTeam = computed(
    () => this.event().eventType === 'Fixture' && isSelected(this.eventUser()),
  );
  protected readonly needsConfirmation = computed(() => {
    const isConfirmed = (this.eventUser()?.acknowledgedSelection ?? -1) > 0;
    return (
      this.inTeam() && !isConfirmed && !this.hasEnded() && !!this.event().publishOptions?.confirmSelection
    );
  });
  protected readonly canAddNote = computed(
    () =>
      !!this.event().publishOptions?.noteOnAvailable &&
      !!this.answer() &&
      !this.outdatedAnswerDay() &&
      !this.hasEnded() &&
      !this.cancelled(),
  );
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
  protected readonly isClosed = computed(
    () =>
      this.cancelled() ||
      (this.hideIfNotSelected() && !this.inTeam() && !this.eventRights.canManage(this.event())),
  );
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
  protected readonly showsAnswerButtons = computed(
    () =>
      !this.isClosed() &&
      (this.needResponse() ||
        ((this.inOpenEvent() || !!this.outdatedAnswerDay()) &&
          !!this.answer() &&
          !this.inTeam() &&
          !this.hasEnded())),
  );
  /** Whether the person's answer is still loading. Placeholders for the buttons are shown until then. */
  protected readonly isAnswerLoading = computed(() => {
    const { eventUsersData, eventUserStatus, requiresPrepayment } = this.event();
    const isUnknown = !this.eventUser() && !eventUsersData && !(this.isMe() && eventUserStatus === null);
    return isUnknown && !requiresPrepayment && !this.isClosed() && !this.hasEnded();
  });
  /** Whether the answer needs a row of its own. If it is only a small icon, it stands beside the event. */
  protected readonly fillsRow = computed(() => {
    const asks = (this.showsAnswerButtons() || this.isAnswerLoading()) && !this.compact();
    return asks || this.needsConfirmation() || this.needsPayment() || this.inOpenEvent();
  });
  /** Whether to show the person's name above their answer. Some texts already contain the name. */
  protected readonly showsName = computed(() => {
    if (!this.labelMe() || !this.inOpenEvent()) return false;
    if (!this.eventUser()) return this.isAnswerLoading();
    // If the event is full or over, there is nothing to show for somebody who hasn't answered.
    const saysMore = !!this.answer() || this.inTeam() || this.needsPayment() || this.showsAnswerButtons();
    return !this.needsConfirmation() && saysMore;
  });
  protected readonly namePrefix = computed(() => (this.labelMe() ? `${this.contact().firstName}: ` : ''));

  constructor() {
    effect(() => {
      const { eventFixtureId, eventUsersData } = this.event();
      const isUnknown = !eventUsersData && !this.eventUser() && !this.hasEnded();
      if (isUnknown) {
        untracked(() => this.events.getEventUserStats(eventFixtureId));
      }
    });
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const injector = inject(Injector);
    // After an answer, its button disappears, so move the keyboard's focus to the next button. The service that usually
    // does this is loaded too late for home.
    effect(() => {
      this.answer();
      this.showsAnswerButtons();
      if (!element.contains(document.activeElement)) return;
      const goOn = () => isNothingFocused() && element.querySelector<HTMLElement>('button:enabled')?.focus();
      afterNextRender(goOn, { injector });
    });
  }

  protected async respondToEvent(tap: Event, responseType: ResponseType): Promise<void> {
    const answer = this.outdatedAnswerDay() ? undefined : this.answer();
    if (answer) return this.changeStatus(tap, answer === responseType ? null : responseType);

    preventCardTap(tap);
    const place = this.eventUser();
    if (!place || !(await this.canStillAnswer())) return;

    this.update.emit(responseType);
    await this.events.saveResponseToEvent({ ...place, responseType, responseMessage: '' }, true);
  }

  /** Opens the buttons for an answer, if only a small icon is shown. */
  protected async respondPop(tap: Event): Promise<void> {
    preventCardTap(tap);
    await this.modals.open(
      availabilityPopover,
      { event: this.event(), contactArray: [this.contact()] },
      bottomSheet,
    );
  }

  /**
   * Changes the person's answer, or deletes it if `responseType` is null, after the person has confirmed this. If the
   * event is full, a deleted answer couldn't be given again, so people can then only give up their place or decline.
   */
  protected async changeStatus(tap: Event, responseType: ResponseType | null = null): Promise<void> {
    preventCardTap(tap);
    const place = this.eventUser();
    if (
      !place ||
      this.hasEnded() ||
      (await this.offlineCheck.checkNow()).offline ||
      !(await this.canStillAnswer())
    )
      return;

    const isAllowed = responseType || this.answer() === 'Yes' || this.inTeam();
    const isStuck = !isAllowed && (await this.checkIfFull());
    const hasOthers = this.answer() === 'Maybe' && !this.showsAnswerButtons();
    if (isStuck && !hasOthers) {
      void this.toasts.presentToast('event.fullStays');
      return;
    }

    if (isStuck) {
      const question = this.isMe()
        ? 'event.full.own'
        : this.language.text('event.full.other', this.nameParams());
      if (!(await this.alerts.confirm('event.full.header', question, 'event.full.no', 'event.full.keep')))
        return;
      responseType = 'No';
    } else if (!(await this.confirmChange())) return;
    if (this.inTeam()) {
      await this.managerCheckAndAlert(true);
      return;
    }
    await this.events.saveResponseToEvent({ ...place, responseType, responseMessage: '' }, true);
  }

  /** Lets the person add a note for the manager. */
  protected async addNote(tap: Event): Promise<void> {
    preventCardTap(tap);
    const value = this.eventUser()?.responseMessage ?? '';
    const attributes = { maxlength: 200 };
    const note = await this.alerts.prompt('event.note', undefined, { value, attributes }, 'Save');
    // Somebody else may have answered for this person in the meantime.
    const place = this.eventUser();
    if (!place || note === undefined || note.trim() === value) return;
    await this.events.saveResponseToEvent({ ...place, responseMessage: note.trim() });
  }

  protected async confirmSelection(tap: Event): Promise<void> {
    preventCardTap(tap);
    if ((await this.offlineCheck.checkNow()).offline) return;
    const { eventFixtureId, startDate } = this.event();
    if (!(await this.events.acknowledgeSelection(eventFixtureId, this.contact().userAccountId))) return;
    void this.alerts.showMessage(
      'event.confirmedHeading',
      this.language.text('event.confirmMessage', { day: this.dates.toFormat(startDate, 'cccc') }),
    );
  }

  /** Shows the managers, because they can still enter an answer after the deadline. */
  protected async askManager(tap: Event): Promise<void> {
    preventCardTap(tap);
    await this.managerCheckAndAlert(false);
  }

  protected async contactManager(tap: Event): Promise<void> {
    preventCardTap(tap);
    await this.managerCheckAndAlert(true);
  }

  /**
   * Returns true if the signed-in person is a manager and may change the answer. Otherwise shows them whom to ask, or
   * where managers change the team.
   */
  private async managerCheckAndAlert(forSelection: boolean): Promise<boolean> {
    const event = this.event();
    if (!this.eventRights.canManage(event)) {
      await (await this.popovers.getTop())?.dismiss();
      const child = this.isMe() ? undefined : this.nameParams().name;
      const inputs = { event, managers: await this.loadManagersToAsk(), forSelection, child };
      await this.modals.open(eventManagersList, inputs, bottomSheet);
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

  private async canStillAnswer(): Promise<boolean> {
    return !deadlinePassed(this.event()) || this.managerCheckAndAlert(false);
  }

  private async loadManagersToAsk() {
    const { eventFixtureId, addressBookId } = this.event();
    if (!this.event().eventUsersData) {
      await this.events.getInviteData(eventFixtureId);
    }
    // Read the event again, because it now contains its invited people.
    const event = this.events.findEvent(eventFixtureId) ?? this.event();
    const { eventUsersData } = event;
    if (!eventUsersData) return [];

    const { invited, missing } = this.eventUtils.checkInviteData(event, eventUsersData, addressBookId, {
      showGuardians: true,
    });
    const me = this.eventRights.currentUser().userAccountId;
    const mayHelp = (user: EventUser) => user.userAccountId !== me && isContactPerson(event, user);
    const strangers = missing.filter(mayHelp).map(async (user) => {
      const [contact] = await this.addressBook.getMissingContact(user.userAccountId);
      return contact ? [{ ...user, contact }] : [];
    });
    const helpers = [...invited.filter(mayHelp), ...(await Promise.all(strangers)).flat()];
    // Captains of junior teams are children, so don't tell adults to ask them.
    const isChild = (person: Partial<Contact> = {}) => ageGroupOf(person) === 'under18';
    return isChild(this.eventRights.currentUser())
      ? helpers
      : helpers.filter(({ contact }) => !isChild(contact));
  }

  /** Returns whether all places are taken. Loads the answers first if they aren't known yet. */
  private async checkIfFull(): Promise<boolean> {
    const { eventFixtureId, eventUsersData, responseOptions } = this.event();
    if (!eventUsersData && responseOptions?.spaces) {
      await this.events.getInviteData(eventFixtureId);
    }
    return freePlacesLeft(this.events.findEvent(eventFixtureId) ?? this.event()) === 0;
  }

  private async confirmChange(): Promise<boolean> {
    const text = 'event.doYouWantToChange';
    const { firstName: name } = this.contact();
    return this.alerts.confirm(
      this.isMe() ? `${text}.${this.event().eventType}` : this.language.text(`${text}.other`, { name }),
      undefined,
      `${text}.yes`,
      `${text}.no`,
    );
  }

  /** Whether the event is over, in the club's time zone. */
  protected hasEnded(): boolean {
    return this.eventUtils.hasEnded(this.event());
  }
}

/** Stops the tap here, so that it doesn't also open the event on whose card the answer is shown. */
function preventCardTap(tap: Event): void {
  tap.stopPropagation();
  tap.preventDefault();
}
