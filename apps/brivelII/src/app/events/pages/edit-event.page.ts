import {
  afterNextRender,
  afterRenderEffect,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  linkedSignal,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { RightsService } from '@app/session/data/rights.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { CropperService } from '@app/shared/data/images/cropper.service';
import { currencySymbol } from '@app/shared/data/texts';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import {
  canDeleteEvent,
  hasStarted,
  isCancelled,
  isExistingEvent,
  isUpcoming,
  isVisibleToInvitees,
} from '@common/events';
import { isDeepEqual } from '@common/merge-changes';
import { ProductType } from '@common/product-type';
import { withHomeOrAway } from '@common/scores';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, HomeFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { of, switchMap } from 'rxjs';
import { EventRowComponent } from '../components/event-row.component';
import { EventTimeComponent } from '../components/event-time.component';
import { ScoreHolderComponent } from '../components/score-holder.component';
import { CompetitionsService } from '../data/competitions.service';
import { EventChangesService } from '../data/event-changes.service';
import {
  changedSettings,
  changedVisibleFields,
  editsForNewDay,
  editsForNewerVersion,
  editsForNewStart,
  type EventEdits,
  type EventTime,
  firstMissingField,
  includeNewMembers,
  lacksOpponent,
  type MissingField,
  parseTimeOnDay,
  suggestedTime,
  withEdits,
  withoutRevertedEdits,
} from '../data/event-edits';
import { EventFeesService } from '../data/event-fees.service';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { withMissingOptions } from '../data/event-options';
import { EventPickersService } from '../data/event-pickers.service';
import { EventRightsService } from '../data/event-rights.service';
import { withReminderDurations } from '../data/lead-times';
import { resultOf } from '../data/match-result';
import { notesAsMarkup, notesAsText } from '../data/note-text';
import { countUnreachable } from '../data/unheard';
import { cleanVenue } from '../data/venue-fields';
import { numberPicker } from '../events.screens';

/**
 * The form for a new or existing event. It shows at once what others change in the meantime, and keeps their changes.
 */
@Component({
  selector: 'app-edit-event',
  imports: [
    ionic,
    ModalHeadComponent,
    DateTimePipe,
    EventCardComponent,
    EventRowComponent,
    EventTimeComponent,
    ScoreHolderComponent,
    TranslatePipe,
  ],
  templateUrl: './edit-event.page.html',
  styleUrl: './edit-event.page.css',
})
export class EditEventComponent extends FormScreen<void> {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly injector = inject(Injector);
  private readonly events = inject(EventFixtureService);
  protected readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly fees = inject(EventFeesService);
  private readonly pickers = inject(EventPickersService);
  private readonly changes = inject(EventChangesService);
  private readonly inClub = inject(RightsService).rights;
  protected readonly eventRights = inject(EventRightsService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly cropper = inject(CropperService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);
  private readonly modals = inject(ModalService);
  private readonly onDevice = inject(PlatformService).isNative;
  private readonly keyboard = inject(KeyboardService);
  private readonly offlineCheck = inject(OfflineCheckService);
  protected readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });

  protected readonly symbol = computed(() => currencySymbol(this.club().currency || 'gbp'));

  readonly eventFixtureId = input.required<number>();
  readonly externalEvent = input<EventFixture>();
  readonly duplicate = input<boolean>();
  /** Only reminds people who haven't answered. */
  readonly sendReminders = input<boolean>();
  readonly sendPrompts = input<boolean>();

  private readonly stored = toSignal(
    toObservable(this.eventFixtureId).pipe(
      switchMap((id) => (id > 0 ? this.events.getEvent(id, true) : of(undefined))),
    ),
  );
  /** The person's only team, if they can create trainings for no other. */
  private readonly onlyTeam = signal<ContactLabel[]>([]);
  /** The event without the changes in this form. */
  private readonly base = computed(() => {
    const given = this.externalEvent() ?? (this.stored() || undefined);
    const [team] = given && !given.contactLabelIds.length ? this.onlyTeam() : [];
    const event = given && team ? { ...given, contactLabelIds: [team.contactLabelId] } : given;
    return (
      event && withReminderDurations(withMissingOptions(event, this.eventRights.currentUser(), this.club()))
    );
  });
  private readonly edits = signal<EventEdits>({});
  protected readonly event = computed(() => {
    const base = this.base();
    return base && withEdits(base, this.edits());
  });
  protected readonly isNew = computed(() => this.eventFixtureId() <= 0);
  protected readonly isMatch = computed(() => this.event()?.eventType === 'Fixture');
  protected readonly eventChanges = computed(
    () => !!this.duplicate() || Object.keys(this.edits()).length > 0,
  );
  protected readonly isCancelled = computed(() => {
    const event = this.event();
    return !!event && isCancelled(event);
  });
  /** Whether the event is over, so that nobody has to be notified of changes. */
  protected readonly isOver = computed(() => {
    const event = this.event();
    return !!event && !isUpcoming(event, this.dates.now());
  });
  /** Whether to show the result, which only a match that has begun can have. */
  protected readonly showScoreHolder = computed(() => {
    const event = this.event();
    const isPlayed = !!event && hasStarted(event, this.dates.now());
    return !this.isNew() && this.isMatch() && isPlayed && !this.isCancelled();
  });

  protected readonly eventContactLabels = computed(() => {
    const ids = this.event()?.contactLabelIds ?? [];
    const labels = this.eventRights.allLabels() ?? [];
    return ids.flatMap((id) => labels.find(({ contactLabelId }) => contactLabelId === id) ?? []);
  });
  protected readonly teamsSentence = computed(() => {
    const event = this.event();
    const isForAll =
      event?.eventType === 'Social' &&
      this.generalUtils.isForWholeClub(event, this.eventRights.allLabels() ?? []);
    if (isForAll) return this.language.text('event.everyone');
    return this.generalUtils.getTeamsSentence(this.eventContactLabels(), 'Training');
  });
  private readonly allCompetitions = toSignal(inject(CompetitionsService).watchCompetitions);
  protected readonly competitions = computed(() => {
    const team = this.eventContactLabels()[0]?.contactLabelId;
    return this.allCompetitions()?.filter(({ competitionLabels }) =>
      competitionLabels?.some(({ contactLabelId }) => contactLabelId === team),
    );
  });
  protected readonly productsSentence = computed(() => {
    const event = this.event();
    return event?.stripeProductIds?.length ? this.fees.calcProductSentence(event) : '';
  });
  /** What the person has switched on or off. This counts even before they have entered a number. */
  private readonly switched = signal<{ payment?: boolean; spaces?: boolean }>({});
  protected readonly requiresPayment = computed(() => {
    const { spacesAvailable = 0, stripeProductIds } = this.event() ?? {};
    return this.switched().payment ?? (spacesAvailable > 0 || !!stripeProductIds?.length);
  });
  protected readonly limitedSpaces = computed(
    () => this.switched().spaces ?? (this.event()?.responseOptions?.spaces ?? 0) > 0,
  );
  /**
   * Whether the person would still manage the event if it limited its managers. Otherwise they couldn't undo that
   * setting.
   */
  protected readonly staysManager = computed(() => {
    const event = this.event();
    const limited = event && { ...event, responseOptions: { ...event.responseOptions, limitManagers: true } };
    return this.isNew() || !limited || this.eventRights.canManage(limited);
  });
  /** The texts exactly as they were typed. A tidied text would lose the space before the next word. */
  private readonly typed = signal<{ kit?: string; notes?: string }>({});
  protected readonly decodedKit = computed(() => this.typed().kit ?? notesAsText(this.event()?.kit));
  protected readonly decodedNotes = computed(() => this.typed().notes ?? notesAsText(this.event()?.notes));
  protected readonly image = computed(() => {
    const { imageData, imageUrl } = this.event() ?? {};
    return imageData ?? (imageUrl && imageUrl !== '-1' ? toMediaUrl(imageUrl) : '');
  });

  /** The fields that others have changed since the form was opened. */
  protected readonly othersChanged = signal<string[]>([]);
  protected readonly sides: HomeFixture[] = ['Home', 'Away'];
  protected readonly missing = signal<MissingField | undefined>(undefined);
  protected readonly showNotificationTextHolder = signal(false);
  private readonly lastQuestion = viewChild<ElementRef<HTMLElement>>('lastQuestion');
  protected readonly notify = linkedSignal(() => this.sendPrompts() ?? true);
  protected readonly notificationText = signal('');
  /** Whether people are notified of the event for the first time. */
  protected readonly isNews = computed(() => {
    const base = this.base();
    return this.isNew() || (!!base && !isVisibleToInvitees(base, base.eventUsersData?.data ?? []));
  });
  /** The invited people whom a notification can't reach, because they have never opened the app. */
  protected readonly unheard = computed(() => {
    const [event, members] = [this.event(), this.eventRights.members()];
    if (!this.showNotificationTextHolder() || !event || !members) {
      return { count: 0, isAll: false, isNobody: false };
    }
    const { userAccountId } = this.eventRights.currentUser();
    const unheard = countUnreachable(event, members, this.eventRights.allLabels() ?? [], userAccountId);
    // Only a new event can have nobody to notify. An existing one may have invited people who aren't loaded yet.
    return { ...unheard, isNobody: unheard.isNobody && this.isNew() };
  });
  protected readonly mayDelete = computed(() => {
    const { userAccountId } = this.eventRights.currentUser();
    const { clubAdmin } = this.inClub();
    const event = this.event();
    return !!event && canDeleteEvent(event, { userAccountId, clubAdmin }, this.club());
  });

  /** The reason for the cancellation from the previous try. */
  private reason = '';
  /**
   * The event before its series was changed. If that is interrupted, the next try needs it for the remaining events.
   */
  private beforeSeries?: EventFixture;

  /** Whether the last attempt to save has failed. */
  protected readonly unsaved = signal(false);
  protected readonly save = new Task(async () => {
    const event = this.event();
    if (!event || !this.isComplete(event)) return;
    if ((await this.offlineCheck.checkNow()).offline) return this.unsaved.set(true);

    // A new day for a cancelled event usually means that it takes place after all.
    const isMoved = this.isCancelled() && 'startDate' in this.edits() && !this.isOver();
    if (isMoved && (await this.changes.askToRestore(event, true))) return this.bringBack(event);

    const isQuiet = this.isOver() || this.isCancelled() || event.publishOptions?.draftEvent;
    const others = await this.changes.chooseOtherEvents(event, this.edits(), undefined, this.beforeSeries);
    if (!others) return;
    if (others.length) return this.updateAll(event, others);
    if (isQuiet) return this.doSave(false);
    this.showNotificationTextHolder.set(true);
  });

  protected readonly send = new Task(async () => {
    if ((await this.offlineCheck.checkNow()).offline) return this.unsaved.set(true);
    await this.doSave(this.notify());
  });
  protected readonly ending = new Task((what: 'cancelEvent' | 'unCancelEvent' | 'deleteEvent') =>
    this[what](),
  );
  /** Whether the server is being asked what was paid for the event, before it can be deleted. */
  protected readonly deleting = signal(false);

  constructor() {
    super();
    let before: EventFixture | undefined;
    effect(() => {
      const event = this.stored();
      if (!event) return;
      const last = before;
      before = event;
      untracked(() => this.hearOfOthers(last, event));
    });
    // Moves the focus to the question, because it appears far from the button that was tapped.
    afterRenderEffect(() => {
      const question = this.lastQuestion()?.nativeElement;
      // The footer with the question is drawn a moment later.
      if (question) {
        setTimeout(() => question.focus(), 150);
      }
    });
    const opened = effect(() => {
      const event = this.base();
      if (!event) return;
      opened.destroy();
      untracked(() => this.begin(event));
    });
  }

  protected change(fields: EventEdits): void {
    this.missing.set(undefined);
    this.edits.update((edits) => {
      const changed = {
        ...edits,
        ...fields,
        ...(fields.responseOptions && {
          responseOptions: { ...edits.responseOptions, ...fields.responseOptions },
        }),
        ...(fields.publishOptions && {
          publishOptions: { ...edits.publishOptions, ...fields.publishOptions },
        }),
      };
      const stored = this.isNew() || this.beforeSeries ? undefined : this.base();
      return stored ? withoutRevertedEdits(stored, changed) : changed;
    });
  }

  protected updateOpponent(opponent: string): void {
    const known = this.base();
    const open = known && lacksOpponent(known) ? known.title : '';
    this.change({ opponent, title: opponent ? `vs ${opponent}` : open });
  }

  /** Takes over only the fields that have changed, because others may change the rest. */
  protected scoreChange(changed: EventFixture): void {
    const before = this.event();
    const fields = Object.entries(resultOf(changed)).filter(
      ([name, value]) => !isDeepEqual(value, before?.[name as keyof EventFixture]),
    );
    this.change(Object.fromEntries(fields));
  }

  /** Whether the venue belongs to the other side. This is easily overlooked when a league swaps home and away. */
  protected readonly isOtherSidesVenue = computed(() => {
    const { homeFixture, locationAddress } = this.event() ?? {};
    const sides = [homeFixture, locationAddress?.homeFixture];
    return this.isMatch() && sides.includes('Home') && sides.includes('Away');
  });

  protected toggleHomeAway(homeFixture: HomeFixture): void {
    const event = this.event();
    this.change(event ? withHomeOrAway(event, homeFixture) : { homeFixture });
  }

  protected addTime(field: EventTime): void {
    const event = this.event();
    if (!event) return;
    const time = suggestedTime(event, field, this.dates);
    this.change({ [field]: this.eventUtils.fixTimes({ ...event, [field]: time }, true)[field] });
  }

  protected updateTime(field: EventTime, text: string): void {
    const event = this.event();
    if (!event) return;
    const time = parseTimeOnDay(event.startDate, text, this.dates);
    if (time === undefined) return;
    this.change(field === 'matchTime' ? editsForNewStart(event, time, this.dates) : { [field]: time });
  }

  protected clearTime(field: EventTime): void {
    this.change({ [field]: -1 });
  }

  protected async selectDates(): Promise<void> {
    const event = this.event();
    if (!event) return;

    const isSeries = this.isNew() && event.eventType === 'Training';
    const chosen = await this.pickers.selectDates(
      isSeries ? (event.dates ?? [event.startDate]) : event.startDate,
      isSeries,
      !this.edits().dates,
    );
    const [first = chosen?.date] = chosen?.dates ?? [];
    if (first === undefined) return;
    this.change({ ...editsForNewDay(event, first, this.dates), ...(isSeries && { dates: chosen?.dates }) });
  }

  protected async selectTeamsGroups(): Promise<void> {
    const event = this.event();
    if (!event) return;

    const { eventType, contactLabelIds } = event;
    const user = this.eventRights.currentUser();
    const chosen = await this.teamChooser.chooseTeam(user, 'event', { eventType, contactLabelIds }, true);
    if (!chosen) return;

    const ids = chosen.map(({ contactLabelId }) => contactLabelId);
    const isSocial = eventType === 'Social';
    this.change({
      contactLabelIds: isSocial
        ? includeNewMembers(ids, contactLabelIds, this.eventRights.allLabels() ?? [])
        : ids,
    });
  }

  protected async selectLocation(): Promise<void> {
    const event = this.event();
    if (!event || event.locationAddress) return;
    const chosen = await this.pickers.selectLocation(undefined, event);
    if (chosen) {
      this.change({ locationAddress: cleanVenue(chosen.venue) });
    }
  }

  protected async selectComp(): Promise<void> {
    const competitionId = await this.pickers.selectCompetition(
      this.competitions() ?? [],
      this.eventContactLabels()[0],
    );
    if (competitionId !== undefined) {
      this.change({ competitionId });
    }
  }

  protected async selectProduct(): Promise<void> {
    const event = this.event();
    if (!event) return;
    const kind = this.isMatch() ? ProductType.MatchFee : ProductType.Ticket;
    const chosen = await this.fees.openChooseProduct(kind, event);
    if (chosen) {
      this.sell(chosen.stripeProductIds);
    }
  }

  /** If the event sells nothing any more, nobody has to pay in advance. */
  protected sell(stripeProductIds: number[]): void {
    this.change({
      stripeProductIds,
      ...(!this.isMatch() && { requiresPrepayment: stripeProductIds.length > 0 }),
    });
  }

  protected switchPayment(isOn: boolean): void {
    if (isOn === this.requiresPayment()) return;
    // Keep the number of places, whether they cost something or not.
    const { spacesAvailable = 0, responseOptions } = this.event() ?? {};
    const spaces = spacesAvailable || responseOptions?.spaces || 0;
    this.switched.set({ payment: isOn, spaces: !isOn && spaces > 0 });
    this.change({ spacesAvailable: isOn ? spaces : 0, responseOptions: { spaces: isOn ? 0 : spaces } });
  }

  protected switchSpaces(isOn: boolean): void {
    if (isOn === this.limitedSpaces()) return;
    this.switched.update((switched) => ({ ...switched, spaces: isOn }));
    this.change({ responseOptions: { spaces: isOn ? 20 : 0 } });
  }

  protected limitManagers(isOn: boolean): void {
    if (isOn !== !!this.event()?.responseOptions?.limitManagers) {
      this.change({ responseOptions: { limitManagers: isOn } });
    }
  }

  /** In the app on a phone, an existing number is changed with a wheel. A new number is typed. */
  protected async showPickerOnMobile(
    tap: Event,
    value: number | undefined,
    field: 'spacesAvailable' | 'limitedSpaces',
  ): Promise<void> {
    if (!this.onDevice || !value) return;

    tap.preventDefault();
    tap.stopPropagation();
    const chosen = await this.modals.open(numberPicker, { value }, bottomSheet);
    if (chosen === undefined || chosen === value) return;
    this.change(
      field === 'spacesAvailable' ? { spacesAvailable: chosen } : { responseOptions: { spaces: chosen } },
    );
  }

  protected count(text: string | number | null | undefined): number {
    return Math.max(0, Math.trunc(Number(text) || 0));
  }

  protected setText(field: 'kit' | 'notes', text: string): void {
    this.typed.update((typed) => ({ ...typed, [field]: text }));
    this.change({ [field]: notesAsMarkup(text) });
  }

  protected async settings(): Promise<void> {
    const event = this.event();
    const changed = event && (await this.pickers.advancedSettings(event));
    if (changed) {
      this.change(changedSettings(event, changed));
    }
  }

  protected async getImage(): Promise<void> {
    const title = this.language.text('events.editEvent.' + (this.image() ? 'editImage' : 'addPhoto'));
    const canRemove = !!this.image();
    // Upload the image only when the event is saved, because everybody would see it at once.
    const result = await this.cropper.getImage(
      ...([undefined, 0, title, 600, 300, 'editNewEvent', false, false] as const),
      ...([undefined, undefined, undefined, canRemove] as const),
    );
    if (result === 'removeImage') {
      this.change({ imageUrl: '', imageData: undefined });
    } else if (result?.imageData) {
      this.change({ imageData: `data:image/png;base64,${result.imageData}` });
    }
  }

  protected async editPlatformData(): Promise<void> {
    const platformData = this.event()?.platformData ?? {};
    const field = { value: platformData.fixtureId, placeholder: 'events.editEvent.platform.fixtureId' };
    const fixtureId = await this.alerts.prompt(
      'events.editEvent.platform.edit',
      undefined,
      field,
      'events.editEvent.platform.update',
    );
    if (fixtureId !== undefined) {
      this.change({ platformData: { ...platformData, fixtureId } });
    }
  }

  protected readonly hasChanges = () => Object.keys(this.edits()).length > 0;

  protected override confirmDiscard(): Promise<boolean> {
    return this.alerts.confirm(
      'events.editEvent.unsavedChanges',
      'events.editEvent.areYouSure',
      'events.newEvent.multipleFixtures.yes',
      'events.newEvent.multipleFixtures.no',
    );
  }

  /** Loads what the form needs, and does what it was opened for. */
  private begin(event: EventFixture): void {
    const { matchTime, meetTime, endDate, eventType, contactLabelIds } = event;
    if (eventType === 'Training' && !contactLabelIds.length) {
      const user = this.eventRights.currentUser();
      void this.teamChooser.findOnlyTeam(user, eventType).then((team) => team && this.onlyTeam.set([team]));
    }
    const moved = editsForNewDay(event, event.startDate, this.dates);
    if (Object.keys(moved).length > 1) {
      this.change({ matchTime, meetTime, endDate, ...moved });
    }
    if (event.stripeProductIds?.length) {
      void this.fees.initProducts(false, event.stripeProductIds);
    }
    void this.keyboard.showAccessoryBar(true);
    if (this.sendReminders()) {
      setTimeout(() => void this.doSave(true, true), 500);
    }
  }

  private hearOfOthers(before: EventFixture | undefined, event: EventFixture): void {
    if (!isExistingEvent(event)) {
      if (!this.ending.running()) {
        void this.toasts.presentToast('events.editEvent.goneMeanwhile');
      }
      return void this.close();
    }
    if (before) {
      this.edits.update((edits) => editsForNewerVersion(edits, before, event));
    }
    if (!before || this.isBusy()) return;
    const names = changedVisibleFields(before, event).map((name) =>
      this.language.text(`events.editEvent.field.${name}`),
    );
    if (names.length) {
      this.othersChanged.update((known) => [...new Set([...known, ...names])]);
    }
  }

  /** Whether the person is saving or deleting the event. Changes that arrive then are their own. */
  private isBusy(): boolean {
    return this.save.running() || this.send.running() || this.ending.running();
  }

  private isComplete(event: EventFixture): boolean {
    const missing = firstMissingField(event, this.base() ?? event, this.requiresPayment());
    this.missing.set(missing);
    if (!missing) return true;

    void this.toasts.presentToast(
      `events.editEvent.missing.${missing === 'price' ? event.eventType : missing}`,
    );
    // The missing field may be outside the visible part of the form.
    const show = () => this.host.querySelector('.missing')?.scrollIntoView({ block: 'center' });
    afterNextRender(show, { injector: this.injector });
    return false;
  }

  private async doSave(sendPrompts: boolean, onlyNonResponders = false): Promise<void> {
    const event = this.event();
    if (!event) return;

    const text = sendPrompts ? this.notificationText().trim() : '';
    const telling = { sendPrompts, onlyNonResponders, notificationText: text };
    const isSaved = await this.changes.save(event, Object.keys(this.edits()), telling, (dates) => {
      const [first] = dates;
      if (first) {
        this.change({ ...editsForNewDay(this.event() ?? event, first, this.dates), dates });
      }
      // All events were created after all.
      else if (!this.isBusy()) {
        void this.close();
      }
    });
    if (isSaved === 'settings') return this.settings();

    this.unsaved.set(!isSaved);
    if (isSaved) {
      await this.close();
    }
  }

  private async updateAll(event: EventFixture, others: EventFixture[]): Promise<void> {
    this.beforeSeries ??= this.base();
    if (await this.changes.updateSeveral(event, this.edits(), others, this.beforeSeries)) {
      await this.close();
    }
  }

  private async cancelEvent(): Promise<void> {
    const event = this.event();
    if (!event) return;

    const { eventType } = event;
    const reason = await this.askReason(eventType);
    if (reason === undefined) return;

    // Repeat this until it succeeds or the person gives up, because they would otherwise believe that the event is
    // cancelled.
    while (!(await this.callOff(event, reason))) {
      const isAgain = await this.alerts.confirm(
        `events.editEvent.${eventType}NotCancelled`,
        'events.editEvent.nobodyKnows',
        'Try again',
        'Back',
      );
      if (!isAgain) return;
    }
    void this.toasts.presentToast(`events.editEvent.${eventType}Cancelled`);
    if (await this.keepChanges()) {
      await this.close();
    }
    await this.fees.showPaymentsAfterCancellation(event);
  }

  /** Saves the other changes after a cancellation, without another notification. */
  private async keepChanges(): Promise<boolean> {
    const event = this.event();
    if (!event || !this.eventChanges()) return true;
    return this.isComplete(event) && this.saveQuietly(event);
  }

  private async callOff(event: EventFixture, reason: string): Promise<boolean> {
    if ((await this.offlineCheck.checkNow({ tells: false })).offline) return false;
    return !!(await this.loader.withLoader(() => this.changes.cancelWithReason(event, reason)));
  }

  /** Whether invited people can see the event. If it is a draft, they aren't notified of its cancellation. */
  private isVisibleToInvitees(): boolean {
    const event = this.event();
    return !!event && isVisibleToInvitees(event, event.eventUsersData?.data ?? []);
  }

  /** Asks for the reason of a cancellation. Returns undefined if the person cancels. */
  private async askReason(eventType: EventFixture['eventType']): Promise<string | undefined> {
    const reason = await this.alerts.prompt(
      `events.editEvent.cancel${eventType}`,
      this.isOver() || !this.isVisibleToInvitees() ? '' : 'events.editEvent.cancelTells',
      {
        type: 'textarea',
        placeholder: 'events.editEvent.cancelReason',
        value: this.reason,
        attributes: { maxlength: 75, rows: 3 },
      },
      'events.editEvent.confirm',
      { cancelText: 'Back', backdropDismiss: false },
    );
    this.reason = reason ?? this.reason;
    return reason;
  }

  private async unCancelEvent(): Promise<void> {
    const event = this.event();
    if (!event || (this.eventChanges() && !this.isComplete(event))) return;
    if (await this.changes.askToRestore(event, event.eventType !== 'Fixture')) {
      await this.bringBack(event);
    }
  }

  private async bringBack(event: EventFixture): Promise<void> {
    if (await this.loader.withLoader(() => this.restore(event))) {
      void this.toasts.presentToast(`events.editEvent.${event.eventType}Restored`);
      await this.close();
    }
  }

  /** Saves the changes first, such as a new day, because the notification says when the event takes place. */
  private async restore(event: EventFixture): Promise<boolean> {
    return (await this.saveQuietly(event)) && this.changes.reinstate(event);
  }

  private async saveQuietly(event: EventFixture): Promise<boolean> {
    const isSaved = await this.changes.saveWithoutNotification(event, Object.keys(this.edits()));
    this.unsaved.set(!isSaved);
    return isSaved;
  }

  private async deleteEvent(): Promise<void> {
    // Without this check, the event would be deleted much later, when the network is back.
    if ((await this.offlineCheck.checkNow()).offline) return;
    const event = this.event();
    this.deleting.set(true);
    try {
      if (event && (await this.changes.confirmAndDelete(event))) {
        await this.close();
      }
    } finally {
      this.deleting.set(false);
    }
  }
}
