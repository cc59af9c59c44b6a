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
import {
  type Attendee,
  CheckInPeopleService,
  findTeamEvent,
  toCheckInContact,
} from '../data/check-in-people.service';
import type { CheckInContact } from '../data/check-in-record';
import { CheckInStackService } from '../data/check-in-stack.service';
import { CheckInService } from '../data/check-in.service';
import { UnfinishedCheckInService } from '../data/unfinished-check-in.service';

const createDeclaration = (isRequired = true) =>
  new FormControl(false, { nonNullable: true, validators: isRequired ? Validators.requiredTrue : [] });

/** For example "Training, Under 14 Herons". */
function describeEvent(event?: VenueEvent): string {
  const teamNames = (event?.contactLabels ?? []).map(({ name }) => name);
  return [event?.title, ...teamNames].filter(Boolean).join(', ');
}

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
  protected readonly event = describeEvent(this.currentRecord?.eventFixture);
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
  /** Whether to ask for the consent that the hockey association needs from players. */
  protected readonly asksConsent = computed(() => {
    const hasEvent = !!this.currentRecord?.eventFixture;
    const hasAgreed = !!this.contact?.ehParticipation;
    return hasEvent && this.showEhParticipation() && !hasAgreed;
  });
  protected readonly asksMarketing = computed(() => {
    const isVisitor = !this.currentUser();
    return isVisitor && this.who === 'myself' && !!this.contact?.email;
  });
  protected readonly consentForm = Environment.hockeyConsentForm;

  protected readonly theForm = new FormGroup({
    symptomFree: createDeclaration(),
    riskAware: createDeclaration(),
    ehParticipation: createDeclaration(),
    clubMarketing: createDeclaration(false),
  });
  private readonly status = toSignal(this.theForm.statusChanges);
  protected readonly isValid = computed(() => this.status() === 'VALID');
  /** The member's other relatives, who may have come along. */
  protected readonly family = signal<Attendee[]>([]);
  /** The ids of the relatives who came along. */
  private readonly companionIds = signal<ReadonlySet<number>>(new Set());
  protected readonly companionNames = computed(() => {
    const names = this.companions().map(({ firstName }) => firstName);
    return new Intl.ListFormat(this.language.locale(), { type: 'conjunction' }).format(names);
  });
  private readonly companions = computed(() =>
    this.family().filter(({ userAccountId }) => this.companionIds().has(userAccountId)),
  );

  /**
   * The people whose check-ins are saved, so that another attempt skips them. Contains the ids of companions, and
   * undefined for the person who fills in the check-in.
   */
  private readonly savedIds = new Set<number | undefined>();

  protected readonly checkIn = new Task(() => this.sendCheckIns());

  /** Checks in the person and their companions, and thanks them. */
  private async sendCheckIns(): Promise<void> {
    const { contact } = this;
    if (!contact) return;

    const checkIns = [this.createCheckInData(contact)];
    for (const companion of this.companions()) {
      const companionContact = { ...toCheckInContact(companion), checkIn: contact.checkIn };
      checkIns.push(this.createCheckInData(companionContact, companion));
    }
    const areAllSaved = await this.saveCheckIns(checkIns);
    if (!areAllSaved) return;

    if (this.isAppEventCheckIn()) {
      this.checkIns.clearInEventCheckIn();
      await this.close(true);
      return;
    }

    this.checkIns.saveCurrentRecord(undefined);
    this.unfinished.deleteCheckIn();
    await this.modals.open(thankYou, {}, { backdropDismiss: false, canDismiss: true });
    // Return to the first step even if the person has gone back, because this check-in is finished.
    await this.stack?.popToRoot();
  }

  /** Sends the check-ins one after another. Returns false if one of them fails. */
  private async saveCheckIns(checkIns: CheckInData[]): Promise<boolean> {
    const isSignedIn = !!this.currentUser();
    for (const [index, checkIn] of checkIns.entries()) {
      // Use the id, because a father and his son may have the same name.
      const companionId = index > 0 ? checkIn.userAccountId : undefined;
      if (this.savedIds.has(companionId)) continue;

      const isSaved = await this.checkIns.doCheckIn(checkIn, isSignedIn);
      if (!isSaved) return false;

      this.savedIds.add(companionId);
    }
    return true;
  }

  async ngOnInit(): Promise<void> {
    if (!this.asksConsent()) {
      this.theForm.controls.ehParticipation.disable();
    }
    const canBringFamily = !this.isAppEventCheckIn() && this.who === 'myself';
    if (canBringFamily) {
      this.family.set(await this.people.loadDependants());
    }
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

  /** Adds a relative to this check-in, or removes them. */
  protected changeCompanion({ userAccountId }: Attendee, isHere: boolean): void {
    this.companionIds.update((ids) => {
      const changedIds = new Set(ids);
      changedIds.delete(userAccountId);
      if (isHere) {
        changedIds.add(userAccountId);
      }
      return changedIds;
    });
  }

  /** Explains which symptoms are meant. */
  protected async symptoms(event: Event): Promise<void> {
    await this.moreInfo.moreInfo(event, {
      heading: this.language.text('kestro.symptoms.heading'),
      message: this.language.text('kestro.symptoms.message'),
    });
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
   * Finds the event for which a child has come. The child may have a match while the parent watches or trains
   * elsewhere. At a social event, the child came for the same event as the parent.
   */
  private findEventOf(child: Attendee): VenueEvent | undefined {
    const parentEvent = this.currentRecord?.eventFixture;
    const venueEvents = this.location?.eventFixtures ?? [];
    const teamEvent = findTeamEvent(child, venueEvents, parentEvent);
    const isSocial = parentEvent?.eventType === 'Social';
    return teamEvent ?? (isSocial ? parentEvent : undefined);
  }

  protected eventNameFor(child: Attendee): string {
    return describeEvent(this.findEventOf(child));
  }

  /** Creates the data to send for the person who checks in, or for a child who came along. */
  private createCheckInData(person: CheckInContact, child?: Attendee): CheckInData {
    const { userAccountId, name, number, email, checkIn } = person;
    const { symptomFree, riskAware, ehParticipation, clubMarketing } = this.theForm.getRawValue();
    const record = this.currentRecord;
    const event = child ? this.findEventOf(child) : record?.eventFixture;
    const childIsHereTo = event ? 'play' : 'watch';
    return {
      userAccountId,
      name,
      number,
      email,
      checkIn,
      kestroUrl: this.isAppEventCheckIn() ? undefined : this.location?.address.kestroUrl,
      eventFixtureId: event?.eventFixtureId ?? 0,
      who: child ? 'someoneElse' : this.who,
      hereTo: child && record?.hereTo ? childIsHereTo : record?.hereTo,
      symptomFree,
      riskAware,
      ehParticipation: ehParticipation || !!person.ehParticipation,
      clubMarketing: !child && this.asksMarketing() && clubMarketing,
    };
  }
}
