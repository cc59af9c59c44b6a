/*
 * Runs the step that submits a club registration. When the step is shown and the account is ready,
 * sending starts by itself; otherwise the template offers a button that sends, or one that leads
 * back to the family list. Sending drops people without a name, refuses duplicates, proves
 * accounts that lack a hash, stores the result in the register and only then makes the request.
 * Each of these stages can end the attempt with an error, which the task shows above the button.
 * The draft is discarded only after the registration has been saved.
 */
import { Component, computed, inject } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { ageOf } from '@common/members';
import type { OpenClub, RegistrationObject, RegistrationPerson } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';
import { EnteredPeopleComponent } from '../components/entered-people.component';
import { StepFrameComponent } from '../components/step-frame.component';
import { AfterRegistrationService } from '../data/after-registration.service';
import { ClubEntranceService, GroupGoneError } from '../data/club-entrance.service';
import {
  containsDuplicates,
  isJunior,
  isSamePerson,
  ProvePersonService,
  withoutSharedContactDetails,
} from '../data/prove-person.service';
import { StepPage } from '../data/step-page';
import { StepPaths } from '../data/step-paths';

/** Sends a family's registration, or says if a guardian is still missing. */
@Component({
  selector: 'app-page5',
  imports: [ionic, EnteredPeopleComponent, StepFrameComponent, TranslatePipe],
  template: `
    @if (voucher(); as club) {
      <app-step-frame
        [club]="club"
        [heading]="'clubRegPage5.title' | translate"
        (back)="goBackToStep('page2')"
      >
        @if (needGuardians()) {
          <div class="card" role="alert">
            <strong>{{ 'clubRegPage5.pleaseProvideGuardian' | translate }}</strong>
            <p>{{ 'clubRegPage5.requiredForU18' | translate }}</p>
          </div>
        }
        @let guardians = regObj()?.guardians ?? [];
        @if (regObj()?.registered === 'myself' && guardians.length) {
          <section>
            <h2 class="head">{{ 'clubRegPage5.familyMembers' | translate }}</h2>
            <app-entered-people
              [people]="guardians"
              (edit)="editGuardian($event)"
              (remove)="removePerson('guardians', $event)"
            />
          </section>
        }
        @if (detailsReady.running()) {
          <p class="soft" role="status"><ion-spinner /> {{ 'clubRegPage5.sending' | translate }}</p>
        }
        <p class="trouble" role="alert">{{ detailsReady.error() }}</p>
        <ion-footer>
          <ion-toolbar>
            @if (checkAccountReady()) {
              <ion-button expand="block" [disabled]="detailsReady.running()" (click)="detailsReady.run()">{{
                'clubRegPage5.continue' | translate
              }}</ion-button>
            } @else if (!accountReady()) {
              <ion-button expand="block" (click)="addParents()">{{
                'clubRegPage5.continue' | translate
              }}</ion-button>
            }
          </ion-toolbar>
        </ion-footer>
      </app-step-frame>
    }
  `,
  styles: `
    .trouble {
      color: var(--no);
    }
    ion-spinner {
      vertical-align: middle;
    }
  `,
})
export class Page5Page extends StepPage {
  private readonly afterRegistration = inject(AfterRegistrationService);
  private readonly alerts = inject(AlertsService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly language = inject(LanguageService);
  private readonly personProof = inject(ProvePersonService);

  /**
   * Becomes true only after saving has succeeded, so a failed attempt can be repeated with the
   * button.
   */
  private isSaved = false;

  /** The age of the first player. */
  private readonly age = computed(() => ageOf(this.regObj()?.players[0]?.dateOfBirth));
  /**
   * An undefined age turns into NaN here, and NaN fails both comparisons. Such a person is neither
   * a minor nor grown up.
   */
  private readonly isMinor = computed(() => Number(this.age()) < 18);
  private readonly isGrownUp = computed(() => Number(this.age()) >= 18);
  private readonly isForOther = computed(() => this.regObj()?.registered === 'other');
  private readonly hasGuardians = computed(() => !!this.regObj()?.guardians.length);

  /** Whether a junior registers themselves, and nobody has entered a guardian yet. */
  protected readonly needGuardians = computed(() => {
    // While over18 is undefined, the request for a guardian stays hidden, even if the date of
    // birth belongs to a minor.
    const registersThemselves = !this.isForOther() && this.regObj()?.over18 !== undefined;
    return registersThemselves && this.isMinor() && !this.hasGuardians();
  });
  /**
   * Stricter than checkAccountReady: a guardian only counts here if over18 is exactly false.
   * Whenever this is true, checkAccountReady is true as well.
   */
  protected readonly accountReady = computed(() => {
    const isJuniorWithGuardian = this.regObj()?.over18 === false && this.hasGuardians();
    return this.isGrownUp() || this.isForOther() || isJuniorWithGuardian;
  });
  /**
   * Decides whether the button that sends is shown. With an age of 15, over18 set to true and one
   * guardian, this is true but accountReady is false: nothing is sent automatically, but the
   * person can tap the button.
   */
  protected readonly checkAccountReady = computed(
    () => this.isForOther() || this.isGrownUp() || this.hasGuardians(),
  );

  protected showStep(): void {
    if (this.checkAccountReady() && this.accountReady()) {
      void this.detailsReady.run();
    }
  }

  /** Returns to the list of family members, where parents can be added. */
  protected async addParents(): Promise<void> {
    await this.navigation.navigateRoot(['/club/register', this.clubShortcode(), StepPaths.familyMembers]);
  }

  protected async editGuardian(index: number): Promise<void> {
    // The index must be stored before the step opens, because the route itself doesn't say which
    // guardian is meant.
    this.clubRegister.setPlayerGuardianIndex(index);
    await this.openStep(StepPaths.guardianDetails);
  }

  /** Sends the registration only once, even if the person returns to this page. */
  protected readonly detailsReady = new Task(() => this.sendRegistration());

  /** Sends the registration only once, even if the person returns to this page. */
  private async sendRegistration(): Promise<void> {
    const club = this.voucher();
    const regObj = this.clubRegister.getRegObj();
    if (!club || !regObj || this.isSaved) return;

    // The filters create new arrays, so proveAgain can replace entries in them without touching
    // the lists of the registration object. A name made of spaces counts as empty.
    const players = regObj.players.filter(({ fullName }) => fullName.trim());
    const guardians = regObj.guardians.filter(({ fullName }) => fullName.trim());
    if (!players.length) {
      await this.addParents();
      return;
    }

    // Each list is checked on its own, because a parent who also plays may be in both.
    // prepareFamily links these two entries later.
    this.refuseDuplicates(players);
    this.refuseDuplicates(guardians);
    await this.proveAgain(players, club);
    await this.proveAgain(guardians, club);
    // Stored before the request, so that a retry after a failed request starts with the people
    // already proven. The register also keeps the full contact details, because prepareFamily
    // removes shared ones only for the request.
    this.clubRegister.extendRegObject({ players, guardians });
    const { uuid, registered, fromPath } = regObj;
    const family = prepareFamily(players, guardians, registered);
    const request = { uuid, club: club.club, registered, ...family };
    const result = await this.entrance.saveRegistration(request).catch(async (error: unknown) => {
      if (error instanceof GroupGoneError) {
        await this.errorAssigningRegGroup(fromPath);
      }
      // Thrown again even after the message about the group, so that the lines below don't mark
      // the registration as saved or discard the draft.
      throw error;
    });
    // Set before anything else can fail. If continuing throws an error, another run returns early
    // instead of sending the family twice.
    this.isSaved = true;
    this.registrationDraft.discardPageDraft();
    await this.afterRegistration.continueAfterSaving(result, club);
  }

  /** Throws an error if somebody is entered twice. */
  private refuseDuplicates(people: RegistrationPerson[]): void {
    const duplicateIndex = containsDuplicates(people);
    // The result is an index, not a boolean. An index without an entry, such as -1, gives
    // undefined, and the list passes.
    const duplicate = people[duplicateIndex];
    if (duplicate) {
      throw new RequestError(this.language.text('clubRegPage5.twice', { name: duplicate.fullName }));
    }
  }

  /** After a reload, people have to prove again who they are. */
  private async proveAgain(people: RegistrationPerson[], club: OpenClub): Promise<void> {
    for (const [index, person] of people.entries()) {
      // People without an account have nothing to prove, and those who still have their hash are
      // skipped.
      const isProofMissing = !!person.userAccountId && !person.userHash;
      if (!isProofMissing) continue;

      const provenPerson = await this.personProof.proveAccount(person, club);
      if (!provenPerson) {
        const reason = this.language.text('clubRegPage3.errorValidatingUser');
        throw new RequestError(`${person.fullName}: ${reason}`);
      }
      // Replaces the entry in the caller's array, which is how the proven person gets into the
      // request. If a later person fails, these replacements are lost, because the lists are
      // stored only after both have passed.
      people[index] = provenPerson;
    }
  }

  /**
   * The chosen group is gone. The person returns to the list of people to choose another one, or to where they came
   * from.
   */
  private async errorAssigningRegGroup(fromPath?: string): Promise<void> {
    await this.alerts.showMessage(
      'clubRegPage5.errorAssigningGroup',
      'clubRegPage5.errorAssigningGroupMsg',
      'Ok',
      { backdropDismiss: false },
    );
    if (fromPath) {
      await this.navigation.navigateRoot(fromPath);
    } else {
      await this.addParents();
    }
  }
}

/** Removes shared contact details, so that each belongs to one person. Parents who play, too, are sent as one person. */
function prepareFamily(
  players: RegistrationPerson[],
  guardians: RegistrationPerson[],
  registered: RegistrationObject['registered'],
): Pick<RegistrationObject, 'players' | 'guardians'> {
  // Puts the side that registers first: the players if they register themselves, otherwise the
  // guardians.
  const family = registered === 'myself' ? [...players, ...guardians] : [...guardians, ...players];
  // Holds for each guardian the index of the same adult among the players, or -1. If the players
  // are a child and a parent, and the guardians are that parent and another one, this gives [1,
  // -1].
  const playerIndexes = guardians.map((guardian) =>
    players.findIndex((player) => !isJunior(player) && isSamePerson(player, guardian)),
  );
  return {
    players: players.map((player, index) => {
      // A player who is also a guardian is sent unchanged. In the example, player 1 keeps all
      // details, and only the child goes through the removal.
      const isGuardian = playerIndexes.includes(index);
      return isGuardian ? player : withoutSharedContactDetails(player, family);
    }),
    guardians: guardians.map((guardian, index) => {
      const preparedGuardian = withoutSharedContactDetails(guardian, family);
      const playerIndex = playerIndexes[index] ?? -1;
      // Index 0 is a valid player, so the comparison is with 0 instead of a check for truthiness.
      // In the example, the first guardian gets plays: 1 and the second gets no such field.
      return playerIndex >= 0 ? { ...preparedGuardian, plays: playerIndex } : preparedGuardian;
    }),
  };
}
