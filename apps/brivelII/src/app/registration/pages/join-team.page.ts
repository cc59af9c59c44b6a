/*
 * Resolves a team code to a team, shows it with the club's branding and leads the visitor on to
 * joining. The found team is kept in the shared team data service together with its code, so that
 * entering the page again with the same code needs no new lookup. Leaving backwards clears both
 * values. Joining first tries to ask for a place if somebody is signed in, and otherwise passes
 * the team's group to the club register service before opening the registration.
 */
import { Component, inject, Injector, input, signal } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import type { Person } from '@app/shared/data/person';
import { TeamDataService } from '@app/shared/data/team-data.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { TeamRegistrationData } from '@common/wire/registration';
import type { ViewWillEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubHeadComponent } from '../components/club-head.component';
import { ClubEntranceService } from '../data/club-entrance.service';
import { ClubRegisterPreviewService } from '../data/club-register-preview.service';
import { ClubRegisterService } from '../data/club-register.service';
import { invitesToClub } from '../data/team-link';
import { profileImageSlides } from '../registration.screens';

/** How long the message about an unknown code is shown. At the beginning, the next page is still loading. */
const UNKNOWN_TEAM_TOAST_MS = 8000;
/** The number of members whose pictures are shown. */
const MAX_MEMBER_PICTURES = 8;

/** Shows the team or club to which a link or code belongs. */
@Component({
  selector: 'app-join-team',
  imports: [ionic, ClubHeadComponent, TranslatePipe, UserImageComponent],
  templateUrl: './join-team.page.html',
  styleUrl: './join-team.page.css',
})
export class JoinTeamPage implements ViewWillEnter {
  private readonly account = inject(UserAccountService);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly injector = inject(Injector);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly teams = inject(TeamDataService);
  private readonly toasts = inject(ToastService);

  readonly teamCode = input('');

  constructor() {
    // In an administrator's preview, this service reports the current page.
    inject(ClubRegisterPreviewService);
  }

  protected readonly isClub = invitesToClub;
  /**
   * Stays undefined until a code has been resolved, and joining does nothing until then.
   */
  protected readonly teamData = signal<TeamRegistrationData | undefined>(undefined);
  protected readonly memberPictures = signal<string[]>([]);
  /** The signed-in person, whose picture the team will see. */
  protected readonly profileImage = signal<Person | undefined>(undefined);
  protected readonly loading = new Task(() => this.loadTeam());
  protected readonly joining = new Task(() => this.checkPrivacyAndContinue());

  ionViewWillEnter(): void {
    const user = this.account.getCurrentUser();
    // The current user is an object even without an account, so the id decides whether there is a
    // person to show.
    this.profileImage.set(user.userAccountId ? user : undefined);
    void this.loading.run();
  }

  private async loadTeam(): Promise<void> {
    const code = this.teamCode();
    // The stored team is used only if it was stored for this very code. Otherwise a team from an
    // earlier link would appear under the new one.
    const loadedTeam = this.teams.teamCode === code ? this.teams.teamData : undefined;
    const team = loadedTeam ?? (await this.entrance.findTeam(code));
    if (!team) {
      await this.navigation.navigateRoot('/');
      // The message comes after the navigation and isn't awaited, so loading ends without waiting
      // for it.
      void this.toasts.presentTimedToast('teamCodePage.unknown', { duration: UNKNOWN_TEAM_TOAST_MS });
      return;
    }

    // Code and team are stored together, because the check above relies on them belonging to each
    // other.
    this.teams.teamCode = code;
    this.teams.teamData = team;
    this.entrance.applyBranding(team.dravoVoucher);
    this.teamData.set(team);
    this.checkMembers(team);
  }

  /** Collects the pictures of members. The server sends none of children, nor of members who don't allow photos. */
  private checkMembers({ members }: TeamRegistrationData): void {
    const membersWithPicture = members.filter(({ portraitSource }) => portraitSource);
    const pictures = membersWithPicture.map(({ portraitSource }) => toMediaUrl(portraitSource));
    // The limit applies after members without a picture are dropped: of 20 members with 12
    // pictures, the first 8 pictures are shown.
    this.memberPictures.set(pictures.slice(0, MAX_MEMBER_PICTURES));
  }

  protected async uploadImage(person: Person): Promise<void> {
    const updatedPeople = await this.modals.open(
      profileImageSlides,
      { contactArray: [person], showSkip: false },
      { cssClass: 'modal-fullscreen' },
    );
    // If the modal closes without a result, the present picture stays. Only one person was passed
    // in, so the first entry is the one to show.
    if (updatedPeople) {
      this.profileImage.set(updatedPeople[0]);
    }
  }

  protected async goBack(): Promise<void> {
    // The team is forgotten first, so opening the same code again looks it up anew.
    this.forgetTeam();
    const { clubService } = this.account;
    if (this.account.getCurrentUser().userAccountId) {
      // Loading a team applied its club's branding, so a signed-in person gets the branding of
      // their current club back. Without an account it is replaced by an empty object.
      this.entrance.applyBranding(clubService.getCurrentClub());
      await this.navigation.navigateBack('/app/dashboard', { animated: false });
    } else {
      this.entrance.applyBranding({});
      await this.navigation.navigateBack('/teamCode');
    }
  }

  protected async enterOtherTeamCode(): Promise<void> {
    this.forgetTeam();
    await this.navigation.navigateBack('/teamCode');
  }

  private forgetTeam(): void {
    this.teams.teamData = undefined;
    this.teams.teamCode = '';
  }

  /** Members of the club ask the team's managers for a place. Everybody else continues to the registration. */
  private async checkPrivacyAndContinue(): Promise<void> {
    // The team is read once, so everything below works with the same team even if the signal
    // changes while a call is awaited.
    const team = this.teamData();
    if (!team) return;

    const isSignedIn = !!this.account.getCurrentUser().userAccountId;
    if (isSignedIn) {
      // This code loads the chats and the address book, which people without an account don't need.
      const { AskForPlaceService } = await import('../data/ask-for-place.service');
      // The class is known only after the import, and inject() can't be used after an await, so
      // the stored injector supplies the service.
      const needsNoRegistration = await this.injector.get(AskForPlaceService).askForPlace(team);
      if (needsNoRegistration) {
        // Nothing more happens on this page in this case, so the stored team is cleared and the
        // registration isn't opened.
        this.forgetTeam();
        return;
      }
    }
    const { contactLabel, dravoVoucher } = team;
    const { club } = dravoVoucher;
    // This is set before navigating, so the registration can find it. A team without a
    // contactLabel overwrites any earlier group with an empty value, so that a group from another
    // code isn't carried over.
    this.clubRegister.regGroup = contactLabel && { ...contactLabel, club, depthIndex: 0 };
    await this.navigation.navigateForward(['/club/register', club]);
  }
}
