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
import { isAsked } from '../data/invited';
import { availabilityPopover, eventManagersList } from '../events.screens';

const answers: Record<EventFixture['eventType'], ResponseType[]> = {
  Fixture: ['Yes', 'No'],
  Training: ['Yes', 'Maybe', 'No'],
  Social: ['Yes', 'Maybe', 'No'],
};

/** One person's answer to an event: the buttons to answer, the current answer, or the place in the team to confirm. */
@Component({
  selector: 'app-availability-view',
  imports: [ionic, DateTimePipe, NgTemplateOutlet, TranslatePipe, UserImageComponent],
  templateUrl: './availability-view.component.html',
  styleUrl: './availability-view.component.css',
  host: {
    '[class.wide-row]': 'isRow()',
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
  /** Shows whose answer this is. */
  readonly labelMe = input(false, { transform: booleanAttribute });
  /**
   * Hides the answers after the deadline, when only managers can change them. Selected players can still confirm that
   * they will play.
   */
  readonly hideIfNotSelected = input(false);
  /** Shows only a small icon that opens the question, where there is little room. */
  readonly compact = input(false, { transform: booleanAttribute });
  /** Used in the open event, which always shows all answers and marks the current one. */
  readonly inOpenEvent = input(false, { transform: booleanAttribute });
  /** Emits the answer that the person has just given. */
  readonly update = output<ResponseType>();

  protected readonly icons = {
    Yes: 'checkmark-circle',
    Maybe: 'help-circle-outline',
    No: 'close-circle-outline',
  } as const;
  protected readonly marks = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;

  protected readonly isMe = computed(
    () => this.contact().userAccountId === this.eventRights.currentUser().userAccountId,
  );
  protected readonly child = computed(() => ({ name: this.contact().firstName }));
  /** The person's place in the event. Undefined if they aren't invited, or if that isn't known yet. */
  protected readonly place = computed(() => {
    const { userAccountId } = this.contact();
    const { eventUsersData, eventUserStatus } = this.event();
    const invited = eventUsersData?.data.find((user) => user.userAccountId === userAccountId);
    return invited ?? (this.isMe() ? (eventUserStatus ?? undefined) : undefined);
  });
  protected readonly answer = computed(() => this.place()?.responseType ?? undefined);
  /** The day for which the person answered, if the event is now on another day. They are then asked again. */
  protected readonly answeredFor = computed(() =>
    this.answer() && !this.hasEnded() && !this.cancelled() ? this.place()?.answeredFor : undefined,
  );
  protected readonly eventFull = computed(() => freePlacesLeft(this.event()) === 0);
  protected readonly options = computed(() => answers[this.event().eventType]);
  protected readonly inTeam = computed(
    () => this.event().eventType === 'Fixture' && isSelected(this.place()),
  );
  protected readonly toConfirm = computed(() => {
    const isConfirmed = (this.place()?.acknowledgedSelection ?? -1) > 0;
    return (
      this.inTeam() && !isConfirmed && !this.hasEnded() && !!this.event().publishOptions?.confirmSelection
    );
  });
  protected readonly takesNote = computed(
    () =>
      !!this.event().publishOptions?.noteOnAvailable &&
      !!this.answer() &&
      !this.answeredFor() &&
      !this.hasEnded() &&
      !this.cancelled(),
  );
  protected readonly cancelled = computed(() => isCancelled(this.event()));
  protected readonly needsPayment = computed(
    () => !!this.event().requiresPrepayment && !this.answer() && !this.place()?.paid && !this.hasEnded(),
  );
  protected readonly needResponse = computed(
    () =>
      !!this.place() &&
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
   * Whether the person is too late to answer or to change their answer. After the start, managers can't help either.
   */
  protected readonly isLate = computed(
    () =>
      this.isClosed() &&
      !this.cancelled() &&
      isUpcoming(this.event(), this.dates.now()) &&
      !this.event().requiresPrepayment,
  );
  protected readonly showsAnswers = computed(
    () =>
      !this.isClosed() &&
      (this.needResponse() ||
        ((this.inOpenEvent() || !!this.answeredFor()) &&
          !!this.answer() &&
          !this.inTeam() &&
          !this.hasEnded())),
  );
  /** Whether the person's answer is still loading. The question keeps its place until then. */
  protected readonly isAwaited = computed(() => {
    const { eventUsersData, eventUserStatus, requiresPrepayment } = this.event();
    const isUnknown = !this.place() && !eventUsersData && !(this.isMe() && eventUserStatus === null);
    return isUnknown && !requiresPrepayment && !this.isClosed() && !this.hasEnded();
  });
  /** Whether this takes a whole row. A mere icon stands beside the event. */
  protected readonly isRow = computed(() => {
    const asks = (this.showsAnswers() || this.isAwaited()) && !this.compact();
    return asks || this.toConfirm() || this.needsPayment() || this.inOpenEvent();
  });
  /** Whether to show the person's name, because the text doesn't contain it. */
  protected readonly isNamed = computed(() => {
    if (!this.labelMe() || !this.inOpenEvent()) return false;
    if (!this.place()) return this.isAwaited();
    // If the event is full or over, there is nothing to show for somebody who hasn't answered.
    const saysMore = !!this.answer() || this.inTeam() || this.needsPayment() || this.showsAnswers();
    return !this.toConfirm() && saysMore;
  });
  protected readonly name = computed(() => (this.labelMe() ? `${this.contact().firstName}: ` : ''));

  constructor() {
    effect(() => {
      const { eventFixtureId, eventUsersData } = this.event();
      const isUnknown = !eventUsersData && !this.place() && !this.hasEnded();
      if (isUnknown) {
        untracked(() => this.events.getEventUserStats(eventFixtureId));
      }
    });
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const injector = inject(Injector);
    // The button disappears after the answer, so move the keyboard's focus to the next one. Home needs this before the
    // service that moves the focus elsewhere is loaded.
    effect(() => {
      this.answer();
      this.showsAnswers();
      if (!element.contains(document.activeElement)) return;
      const goOn = () => isNothingFocused() && element.querySelector<HTMLElement>('button:enabled')?.focus();
      afterNextRender(goOn, { injector });
    });
  }

  protected async respondToEvent(tap: Event, responseType: ResponseType): Promise<void> {
    const answer = this.answeredFor() ? undefined : this.answer();
    if (answer) return this.changeStatus(tap, answer === responseType ? null : responseType);

    keepFromCard(tap);
    const place = this.place();
    if (!place || !(await this.mayAnswer())) return;

    this.update.emit(responseType);
    await this.events.saveResponseToEvent({ ...place, responseType, responseMessage: '' }, true);
  }

  /** Opens the question, if only its icon is shown. */
  protected async respondPop(tap: Event): Promise<void> {
    keepFromCard(tap);
    await this.modals.open(
      availabilityPopover,
      { event: this.event(), contactArray: [this.contact()] },
      bottomSheet,
    );
  }

  /**
   * Changes an answer after a confirmation, or deletes it if no new one is given. In a full event, people can only give
   * up their place, because they couldn't answer again. People who answered "Maybe" can still say "No".
   */
  protected async changeStatus(tap: Event, responseType: ResponseType | null = null): Promise<void> {
    keepFromCard(tap);
    const place = this.place();
    if (
      !place ||
      this.hasEnded() ||
      (await this.offlineCheck.checkNow()).offline ||
      !(await this.mayAnswer())
    )
      return;

    const isAllowed = responseType || this.answer() === 'Yes' || this.inTeam();
    const isStuck = !isAllowed && (await this.isFull());
    const hasOthers = this.answer() === 'Maybe' && !this.showsAnswers();
    if (isStuck && !hasOthers) {
      void this.toasts.presentToast('event.fullStays');
      return;
    }

    if (isStuck) {
      const question = this.isMe() ? 'event.full.own' : this.language.text('event.full.other', this.child());
      if (!(await this.alerts.confirm('event.full.header', question, 'event.full.no', 'event.full.keep')))
        return;
      responseType = 'No';
    } else if (!(await this.asksToChange())) return;
    if (this.inTeam()) {
      await this.managerCheckAndAlert(true);
      return;
    }
    await this.events.saveResponseToEvent({ ...place, responseType, responseMessage: '' }, true);
  }

  /** Lets the person add a note for the manager. */
  protected async addNote(tap: Event): Promise<void> {
    keepFromCard(tap);
    const value = this.place()?.responseMessage ?? '';
    const attributes = { maxlength: 200 };
    const note = await this.alerts.prompt('event.note', undefined, { value, attributes }, 'Save');
    // Somebody else may have answered for this person in the meantime.
    const place = this.place();
    if (!place || note === undefined || note.trim() === value) return;
    await this.events.saveResponseToEvent({ ...place, responseMessage: note.trim() });
  }

  protected async confirmSelection(tap: Event): Promise<void> {
    keepFromCard(tap);
    if ((await this.offlineCheck.checkNow()).offline) return;
    const { eventFixtureId, startDate } = this.event();
    if (!(await this.events.acknowledgeSelection(eventFixtureId, this.contact().userAccountId))) return;
    void this.alerts.showMessage(
      'event.confirmedHeading',
      this.language.text('event.confirmMessage', { day: this.dates.toFormat(startDate, 'cccc') }),
    );
  }

  /** Shows who can still enter an answer. */
  protected async askManager(tap: Event): Promise<void> {
    keepFromCard(tap);
    await this.managerCheckAndAlert(false);
  }

  protected async contactManager(tap: Event): Promise<void> {
    keepFromCard(tap);
    await this.managerCheckAndAlert(true);
  }

  /** Whether the signed-in person may act as a manager. If not, shows them the managers to ask. */
  private async managerCheckAndAlert(forSelection: boolean): Promise<boolean> {
    const event = this.event();
    if (!this.eventRights.canManage(event)) {
      await (await this.popovers.getTop())?.dismiss();
      const child = this.isMe() ? undefined : this.child().name;
      const inputs = { event, managers: await this.managers(), forSelection, child };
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

  private async mayAnswer(): Promise<boolean> {
    return !deadlinePassed(this.event()) || this.managerCheckAndAlert(false);
  }

  private async managers() {
    const { eventFixtureId, addressBookId } = this.event();
    if (!this.event().eventUsersData) {
      await this.events.getInviteData(eventFixtureId);
    }
    // The event now contains its invited people.
    const event = this.events.findEvent(eventFixtureId) ?? this.event();
    const { eventUsersData } = event;
    if (!eventUsersData) return [];

    const { invited, missing } = this.eventUtils.checkInviteData(event, eventUsersData, addressBookId, {
      showGuardians: true,
    });
    const me = this.eventRights.currentUser().userAccountId;
    const mayHelp = (user: EventUser) => user.userAccountId !== me && isAsked(event, user);
    const strangers = missing.filter(mayHelp).map(async (user) => {
      const [contact] = await this.addressBook.getMissingContact(user.userAccountId);
      return contact ? [{ ...user, contact }] : [];
    });
    const helpers = [...invited.filter(mayHelp), ...(await Promise.all(strangers)).flat()];
    // The captain of a junior team is a child, so don't send parents to them.
    const isChild = (person: Partial<Contact> = {}) => ageGroupOf(person) === 'under18';
    return isChild(this.eventRights.currentUser())
      ? helpers
      : helpers.filter(({ contact }) => !isChild(contact));
  }

  /** Loads the answers first if necessary, because the person may tap before they are there. */
  private async isFull(): Promise<boolean> {
    const { eventFixtureId, eventUsersData, responseOptions } = this.event();
    if (!eventUsersData && responseOptions?.spaces) {
      await this.events.getInviteData(eventFixtureId);
    }
    return freePlacesLeft(this.events.findEvent(eventFixtureId) ?? this.event()) === 0;
  }

  private async asksToChange(): Promise<boolean> {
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

/** Without this, the tap would also open the event. */
function keepFromCard(tap: Event): void {
  tap.stopPropagation();
  tap.preventDefault();
}
