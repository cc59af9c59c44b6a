import { Component, computed, inject } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { ageOf } from '@common/members';
import type { OpenClub, RegistrationPerson } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';
import { EnteredPeopleComponent } from '../components/entered-people.component';
import { StepFrameComponent } from '../components/step-frame.component';
import { AfterRegistrationService } from '../data/after-registration.service';
import { ClubEntranceService, GroupGoneError } from '../data/club-entrance.service';
import {
  containsDuplicates,
  isJunior,
  isSame,
  ownContacts,
  ProvePersonService,
} from '../data/prove-person.service';
import { StepPage } from '../data/step-page';

/** Sends a family's registration, or says if a guardian is still missing. */
@Component({
  selector: 'app-page5',
  imports: [ionic, EnteredPeopleComponent, StepFrameComponent, TranslatePipe],
  template: `
    @if (voucher(); as club) {
      <app-step-frame [club]="club" [heading]="'clubRegPage5.title' | translate" (back)="backTo('page2')">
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
              (remove)="remove('guardians', $event)"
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
  private readonly after = inject(AfterRegistrationService);
  private readonly alerts = inject(AlertsService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly language = inject(LanguageService);
  private readonly people = inject(ProvePersonService);

  private isSaved = false;

  private readonly age = computed(() => ageOf(this.regObj()?.players[0]?.dateOfBirth));
  private readonly isMinor = computed(() => Number(this.age()) < 18);
  private readonly isGrownUp = computed(() => Number(this.age()) >= 18);
  private readonly isForOther = computed(() => this.regObj()?.registered === 'other');
  private readonly hasGuardians = computed(() => !!this.regObj()?.guardians.length);

  protected readonly needGuardians = computed(
    () => !this.isForOther() && this.regObj()?.over18 !== undefined && !this.hasGuardians() && this.isMinor(),
  );
  protected readonly accountReady = computed(
    () => this.isGrownUp() || this.isForOther() || (this.regObj()?.over18 === false && this.hasGuardians()),
  );
  protected readonly checkAccountReady = computed(
    () => this.isForOther() || this.isGrownUp() || this.hasGuardians(),
  );

  protected entered(): void {
    if (this.checkAccountReady() && this.accountReady()) {
      void this.detailsReady.run();
    }
  }

  protected async addParents(): Promise<void> {
    await this.navigation.navigateRoot(['/club/register', this.clubShortcode(), 'page2']);
  }

  protected async editGuardian(index: number): Promise<void> {
    this.register.setPlayerGuardianIndex(index);
    await this.toPage('page4');
  }

  /** Sends the registration only once, even if the person returns to this page. */
  protected readonly detailsReady = new Task(async () => {
    const [club, regObj] = [this.voucher(), this.register.getRegObj()];
    if (!club || !regObj || this.isSaved) return;

    const players = regObj.players.filter(({ fullName }) => fullName.trim());
    const guardians = regObj.guardians.filter(({ fullName }) => fullName.trim());
    if (!players.length) return this.addParents();

    const twice = [players, guardians].flatMap((people) => people[containsDuplicates(people)] ?? [])[0];
    if (twice) throw new RequestError(this.language.text('clubRegPage5.twice', { name: twice.fullName }));

    await this.proveAgain(players, club);
    await this.proveAgain(guardians, club);
    this.register.extendRegObject({ players, guardians });
    const isOwn = regObj.registered === 'myself';
    const own = ownContacts(isOwn ? [...players, ...guardians] : [...guardians, ...players]);
    const { uuid, registered } = regObj;
    // Parents who play, too, are sent as one person.
    const playing = guardians.map((guardian) =>
      players.findIndex((player) => !isJunior(player) && isSame(player, guardian)),
    );
    const family = {
      players: players.map((player, place) => (playing.includes(place) ? player : own(player))),
      guardians: guardians.map((guardian, place) => {
        const plays = playing[place]!;
        return { ...own(guardian), ...(plays >= 0 && { plays }) };
      }),
    };
    const reply = await this.entrance
      .save({ uuid, club: club.club, registered, ...family })
      .catch(async (error: unknown) => {
        if (error instanceof GroupGoneError) {
          await this.errorAssigningRegGroup(regObj.fromPath);
        }
        throw error;
      });
    this.isSaved = true;
    this.kept.end();
    await this.after.afterSaved(reply, club);
  });

  /** After a reload, people have to prove again who they are. */
  private async proveAgain(people: RegistrationPerson[], club: OpenClub): Promise<void> {
    for (const [place, person] of people.entries()) {
      if (!person.userAccountId || person.userHash) continue;
      const proven = await this.people.prove(person, club);
      const trouble = `${person.fullName}: ${this.language.text('clubRegPage3.errorValidatingUser')}`;
      if (!proven) throw new RequestError(trouble);
      people[place] = proven;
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
      {
        backdropDismiss: false,
      },
    );
    if (fromPath) {
      await this.navigation.navigateRoot(fromPath);
    } else {
      await this.addParents();
    }
  }
}
