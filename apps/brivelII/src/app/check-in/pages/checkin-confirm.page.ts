import { Component, computed, inject, input, type OnInit, signal, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormControl, FormGroup, ReactiveFormsModule, Validators } from '@angular/forms';
import { needsHockeyConsent } from '@app/contacts/data/governing-bodies';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import type { CheckInData, VenueEvent } from '@common/wire/check-in';
import { IonContent } from '@ionic/angular/ion-content';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { thankYou } from '../check-in.screens';
import { KestroLogoComponent } from '../components/kestro-logo.component';
import { type Attendee, CheckInPeopleService, contactOf, ownEvent } from '../data/check-in-people.service';
import type { CheckInContact } from '../data/check-in-record';
import { CheckInStackService } from '../data/check-in-stack.service';
import { CheckInService } from '../data/check-in.service';
import { UnfinishedCheckInService } from '../data/unfinished-check-in.service';

const declaration = (isNeeded = true) =>
  new FormControl(false, { nonNullable: true, validators: isNeeded ? Validators.requiredTrue : [] });

/** For example "Training, Under 14 Herons". */
const nameOf = (event?: VenueEvent) =>
  [event?.title, ...(event?.contactLabels ?? []).map(({ name }) => name)].filter(Boolean).join(', ');

/**
 * The last step of a check-in, with the declarations that a person has to make. If it was started from an event, it is
 * a modal.
 */
@Component({
  selector: 'app-checkin-confirm',
  imports: [
    ionic,
    ModalHeadComponent,
    DateTimePipe,
    KestroLogoComponent,
    ReactiveFormsModule,
    SafePipe,
    TranslatePipe,
  ],
  templateUrl: './checkin-confirm.page.html',
  styleUrl: './checkin-confirm.page.css',
})
export class CheckinConfirmPage extends ModalScreen<boolean> implements OnInit {
  private readonly checkIns = inject(CheckInService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly modals = inject(ModalService);
  private readonly people = inject(CheckInPeopleService);
  private readonly stack = inject(IonNav, { optional: true });
  private readonly steps = inject(CheckInStackService);
  private readonly unfinished = inject(UnfinishedCheckInService);
  private readonly user = toSignal(inject(UserAccountService).currentUser);

  /** Whether the check-in was started from an event in the app. */
  readonly isAppEventCheckIn = input(false);

  private readonly content = viewChild(IonContent);
  private readonly inEvent = this.checkIns.getInEventCheckIn();
  protected readonly currentRecord = this.inEvent?.currentRecord ?? this.checkIns.getCurrentRecord();
  protected readonly location = this.inEvent?.data ?? this.checkIns.getLocationData();
  protected readonly club = this.location?.club;
  protected readonly contact = this.currentRecord?.contact;
  protected readonly event = nameOf(this.currentRecord?.eventFixture);
  protected readonly who = this.currentRecord?.who ?? 'myself';
  protected readonly currentUser = computed(() => (this.user()?.userAccountId ? this.user() : undefined));
  protected readonly values = {
    firstName: this.contact?.firstName ?? '',
    title: escapeMarkup(this.club?.title ?? ''),
  };
  protected readonly safeValues = { firstName: escapeMarkup(this.contact?.firstName ?? '') };

  protected readonly showEhParticipation = computed(() => {
    const user = this.currentUser();
    return !!this.club && !!user && needsHockeyConsent(this.club, user);
  });
  protected readonly asksConsent = computed(
    () => !!this.currentRecord?.eventFixture && this.showEhParticipation() && !this.contact?.ehParticipation,
  );
  protected readonly asksMarketing = computed(
    () => !this.currentUser() && this.who === 'myself' && !!this.contact?.email,
  );
  protected readonly consentForm = Environment.hockeyConsentForm;

  protected readonly theForm = new FormGroup({
    symptomFree: declaration(),
    riskAware: declaration(),
    ehParticipation: declaration(),
    clubMarketing: declaration(false),
  });
  private readonly status = toSignal(this.theForm.statusChanges);
  protected readonly isValid = computed(() => this.status() === 'VALID');
  /** The member's other relatives, who may have come along. */
  protected readonly family = signal<Attendee[]>([]);
  private readonly along = signal<ReadonlySet<number>>(new Set());
  protected readonly namesAlong = computed(() =>
    new Intl.ListFormat(this.language.locale(), { type: 'conjunction' }).format(
      this.together().map(({ firstName }) => firstName),
    ),
  );
  private readonly together = computed(() =>
    this.family().filter(({ userAccountId }) => this.along().has(userAccountId)),
  );

  /** The people whose check-ins have arrived. If another one fails, the next try leaves them out. */
  private readonly recorded = new Set<number | undefined>();

  protected readonly checkIn = new Task(async () => {
    const { contact } = this;
    if (!contact) return;

    const begun = { checkIn: contact.checkIn };
    const loggedIn = !!this.currentUser();
    const checkIns = [
      this.dataOf(contact),
      ...this.together().map((one) => this.dataOf({ ...contactOf(one), ...begun }, one)),
    ];
    for (const [place, data] of checkIns.entries()) {
      // Use the id, because a father and his son may have the same name.
      const id = place ? data.userAccountId : undefined;
      if (this.recorded.has(id)) continue;
      if (!(await this.checkIns.doCheckIn(data, loggedIn))) return;
      this.recorded.add(id);
    }
    if (this.isAppEventCheckIn()) {
      this.checkIns.clearInEventCheckIn();
      return this.close(true);
    }

    this.checkIns.saveCurrentRecord(undefined);
    this.unfinished.end();
    await this.modals.open(thankYou, {}, { backdropDismiss: false, canDismiss: true });
    // Return to the first step even if the person has gone back, because this check-in is finished.
    await this.stack?.popToRoot();
  });

  async ngOnInit(): Promise<void> {
    if (!this.asksConsent()) {
      this.theForm.controls.ehParticipation.disable();
    }
    if (this.isAppEventCheckIn() || this.who !== 'myself') return;
    this.family.set(await this.people.dependants());
  }

  protected async back(): Promise<void> {
    if (this.stack) {
      await this.steps.back(this.stack);
    }
  }

  protected override canLeave(): boolean {
    this.checkIns.clearInEventCheckIn();
    return true;
  }

  protected bring({ userAccountId }: Attendee, isHere: boolean): void {
    this.along.update((ids) => {
      const others = [...ids].filter((id) => id !== userAccountId);
      return new Set(isHere ? [...others, userAccountId] : others);
    });
  }

  protected async symptoms(event: Event): Promise<void> {
    const text = (key: string) => this.language.text(`kestro.symptoms.${key}`);
    await this.moreInfo.moreInfo(event, { heading: text('heading'), message: text('message') });
  }

  protected async scrollToBottom(): Promise<void> {
    await this.content()?.scrollToBottom(300);
  }

  protected async openEhForm(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    await this.browser.openUrl(this.consentForm);
  }

  /**
   * The event for which a child has come. It may have its own match while a parent watches or trains elsewhere. At a
   * social, it is the parent's event.
   */
  private eventOf(child: Attendee): VenueEvent | undefined {
    const { eventFixture } = this.currentRecord ?? {};
    const own = ownEvent(child, this.location?.eventFixtures ?? [], eventFixture);
    return own ?? (eventFixture?.eventType === 'Social' ? eventFixture : undefined);
  }

  protected reasonOf(child: Attendee): string {
    return nameOf(this.eventOf(child));
  }

  private dataOf(person: CheckInContact, child?: Attendee): CheckInData {
    const { userAccountId, name, number, email, checkIn } = person;
    const { symptomFree, riskAware, ehParticipation, clubMarketing } = this.theForm.getRawValue();
    const record = this.currentRecord;
    const event = child ? this.eventOf(child) : record?.eventFixture;
    return {
      userAccountId,
      name,
      number,
      email,
      checkIn,
      kestroUrl: this.isAppEventCheckIn() ? undefined : this.location?.address.kestroUrl,
      eventFixtureId: event?.eventFixtureId ?? 0,
      who: child ? 'someoneElse' : this.who,
      hereTo: child && record?.hereTo ? (event ? 'play' : 'watch') : record?.hereTo,
      symptomFree,
      riskAware,
      ehParticipation: ehParticipation || !!person.ehParticipation,
      clubMarketing: !child && this.asksMarketing() && clubMarketing,
    };
  }
}
