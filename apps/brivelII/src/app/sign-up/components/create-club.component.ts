/*
 * Leads a person through creating a club, from their own details to the link for members. What
 * they enter is kept in the signals of `ClubCreation`. The computed values here read those signals
 * to tell whether a step is still incomplete, and the handlers write changes back. The component
 * itself mainly keeps how many sports are listed. The order of the fields matters, because some
 * initialisers already use the services injected above them.
 */
import { Component, computed, inject, output, signal, viewChildren } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { ShareService } from '@app/platform/data/share.service';
import { ToastService } from '@app/platform/data/toast.service';
import { CountryInputComponent } from '@app/shared/components/country-input.component';
import { PhoneInputComponent } from '@app/shared/components/phone-input.component';
import type { PhoneValue } from '@app/shared/data/phone-value';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { countries } from '@common/countries';
import { Environment } from '@common/environment';
import { isMailAddress } from '@common/mail-address';
import type { IonInput } from '@ionic/angular/ion-input';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubCreation, SignUpStep } from '../data/club-creation.service';
import { JoinClubService } from '../data/join-club.service';
import { allSports } from '../data/new-club';
import { type GroupType, MIN_NAME_LENGTH } from '../data/new-club-details';
import { CustomiseClubComponent } from './customise-club.component';
import { FoundClubComponent } from './found-club.component';
import { NewClubStepComponent } from './new-club-step.component';

/** The number of sports that are shown at first. The most common ones are at the top of the list. */
const INITIAL_SPORTS_COUNT = 6;

/** The steps for creating a club. */
@Component({
  selector: 'app-create-club',
  imports: [
    ionic,
    FoundClubComponent,
    CountryInputComponent,
    CustomiseClubComponent,
    FormsModule,
    NewClubStepComponent,
    PhoneInputComponent,
    SelectTextDirective,
    TranslatePipe,
  ],
  templateUrl: './create-club.component.html',
  styleUrl: './create-club.component.css',
})
export class CreateClubComponent {
  protected readonly creation = inject(ClubCreation);
  private readonly clipboard = inject(ClipboardService);
  private readonly joinClub = inject(JoinClubService);
  private readonly sharing = inject(ShareService);
  private readonly toasts = inject(ToastService);

  readonly back = output<number>();
  readonly join = output<void>();

  protected readonly steps = SignUpStep;
  /**
   * Nobody can go back beyond the step they started with. Someone who starts at the second step
   * can't go back there, but can from the third.
   */
  protected readonly canGoBack = computed(() => this.creation.startStep() < this.creation.signUpStep());

  // Step 1: the person's details
  protected readonly areDetailsMissing = computed(() => {
    // Text is trimmed first, so a name of spaces counts as missing. One missing or invalid value
    // is enough to make this true.
    const { firstName, lastName, email, mobile, countryId } = this.creation.details;
    const hasEmail = isMailAddress(email().trim());
    return !firstName().trim() || !lastName().trim() || !hasEmail || !mobile() || !countryId();
  });

  /**
   * Empty until a country is chosen, and also for an id that isn't in the list.
   */
  protected readonly countryCode = computed(
    () => countries.find(({ id }) => id === this.creation.details.countryId())?.code ?? '',
  );

  // Step 2: club, team or school
  protected readonly groupTypes: { type: GroupType; icon: string }[] = [
    { type: 'Club', icon: 'shield-outline' },
    { type: 'Team', icon: 'people-outline' },
    { type: 'School', icon: 'school-outline' },
  ];

  // Step 3: name and sport
  private readonly storedSportIndex = allSports.findIndex(
    ({ sportCodeId }) => sportCodeId === this.creation.details.selectedSports()?.sportCodeId,
  );
  /**
   * A sport that was chosen earlier must be visible in the list. At index 2 the first 6 sports are
   * enough, while index 6 is the seventh sport and needs the full list. Without a chosen sport the
   * index is -1, which gives 6 as well.
   */
  protected readonly showSports = signal(
    this.storedSportIndex < INITIAL_SPORTS_COUNT ? INITIAL_SPORTS_COUNT : allSports.length,
  );
  protected readonly sports = computed(() => allSports.slice(0, this.showSports()));
  protected readonly hasMoreSports = computed(() => this.showSports() < allSports.length);
  protected readonly isClubIncomplete = computed(() => {
    const { clubName, selectedSports, selectedGroupType } = this.creation.details;
    const isNameTooShort = clubName().trim().length < MIN_NAME_LENGTH;
    // Schools don't need a sport. As long as no group type is chosen, the sport is still required.
    const isSportMissing = !selectedSports() && selectedGroupType() !== 'School';
    return isNameTooShort || isSportMissing;
  });

  // Step 4: teams
  protected readonly areTeamsIncomplete = computed(
    () =>
      !this.creation.teams.listTeam()[0]?.teamName.trim() ||
      this.creation.teams.anyTeamLessThan5() ||
      this.creation.teams.hasDuplicateTeam(),
  );

  // Step 5: link for members
  protected readonly registrationLink = computed(() => {
    const clubCode = this.creation.currentClub()?.club ?? '';
    // The code is encoded so that it remains a single part of the path. For example, "a/b" becomes
    // "a%2Fb".
    return `${Environment.webHost}/club/register/${encodeURIComponent(clubCode)}`;
  });

  protected changePhone(phone: PhoneValue | null): void {
    // The refusal concerned the earlier entry, so it is cleared as soon as the number changes.
    this.creation.refusedField.set(undefined);
    this.creation.details.onPhoneChange(phone);
  }

  protected selectSport(sportCodeId: number): void {
    // An unknown id gives undefined, which clears the selection.
    const selectedSport = allSports.find((sport) => sport.sportCodeId === sportCodeId);
    this.creation.details.selectedSports.set(selectedSport);
  }

  protected showMoreSports(): void {
    this.showSports.set(allSports.length);
  }

  /**
   * Bound because the template calls it as a method of this component, and `this` would otherwise
   * be the wrong object. It must stay below the `joinClub` field, which has to be set first.
   */
  protected selectClub = this.joinClub.selectClub.bind(this.joinClub);

  private readonly teamFields = viewChildren<IonInput>('teamField');

  /** Changes the name of a team. There is always an empty field at the end for another team. */
  protected changeTeamName(changedIndex: number, teamName: string): void {
    // `map` creates a new array, which the signal needs to notice the change. It also means that
    // the `push` below doesn't alter the stored list.
    const teams = this.creation.teams
      .listTeam()
      .map((team, index) => (index === changedIndex ? { ...team, teamName } : team));
    // With "Reds" and an empty field, entering "Blues" in the second gives "Reds", "Blues" and a
    // new empty field. Spaces alone add none, and clearing a name removes no field.
    const isLastFieldUsed = !!teams.at(-1)?.teamName.trim();
    if (isLastFieldUsed) {
      teams.push({ teamName: '' });
    }
    this.creation.teams.listTeam.set(teams);
  }

  /** Moves to the next team when somebody presses Enter, or "next" on a phone's keyboard. */
  protected async focusNextTeam(currentIndex: number): Promise<void> {
    // There is no next field after the last one, and then nothing happens.
    const nextField = this.teamFields()[currentIndex + 1];
    await nextField?.setFocus();
  }

  protected async copyLink(link: string, linkField: HTMLInputElement): Promise<void> {
    // Only a successful copy counts as shared. After a failure the method returns before
    // `clickedShare` is set.
    try {
      await this.clipboard.write({ string: link });
    } catch {
      // Select the link, so that the person can copy it themselves.
      linkField.select();
      void this.toasts.presentToast('signUp.club.copyYourself');
      return;
    }
    void this.toasts.presentToast('signUp.club.copied');
    this.creation.clickedShare.set(true);
  }

  protected async shareLink(url: string): Promise<void> {
    const title = this.creation.currentClub()?.title ?? '';
    // Handed over as a callback, so it is the share service that decides when the link counts as
    // shared.
    const markAsShared = () => this.creation.clickedShare.set(true);
    await this.sharing.shareWithOptions({ title, url }, undefined, markAsShared);
  }
}
