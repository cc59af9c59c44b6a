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

/** How long the message is shown, in milliseconds. At the beginning, the next page is still loading. */
const READABLE = 8000;
/** The number of members whose pictures are shown. */
const FACES = 8;

/** Shows the team or club to which a link or code belongs. */
@Component({
  selector: 'app-join-team',
  imports: [ionic, ClubHeadComponent, TranslatePipe, UserImageComponent],
  templateUrl: './join-team.page.html',
  styleUrl: './join-team.page.css',
})
export class JoinTeamPage implements ViewWillEnter {
  private readonly account = inject(UserAccountService);
  private readonly register = inject(ClubRegisterService);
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
  protected readonly teamData = signal<TeamRegistrationData | undefined>(undefined);
  protected readonly faces = signal<string[]>([]);
  /** The signed-in person, whose picture the team will see. */
  protected readonly profileImage = signal<Person | undefined>(undefined);
  protected readonly loading = new Task(() => this.load());
  protected readonly joining = new Task(() => this.checkPrivacyAndContinue());

  ionViewWillEnter(): void {
    const user = this.account.getCurrentUser();
    this.profileImage.set(user.userAccountId ? user : undefined);
    void this.loading.run();
  }

  private async load(): Promise<void> {
    const code = this.teamCode();
    const held = this.teams.teamCode === code ? this.teams.teamData : undefined;
    const found = held ?? (await this.entrance.findTeam(code));
    if (!found) {
      await this.navigation.navigateRoot('/');
      void this.toasts.presentToastWithOptions('teamCodePage.unknown', '', undefined, READABLE);
      return;
    }

    this.teams.teamCode = code;
    this.teams.teamData = found;
    this.entrance.wear(found.dravoVoucher);
    this.teamData.set(found);
    this.checkMembers(found);
  }

  /** Collects the pictures of members. The server sends none of children, nor of members who don't allow photos. */
  private checkMembers({ members }: TeamRegistrationData): void {
    const shown = members.flatMap(({ portraitSource }) => (portraitSource ? toMediaUrl(portraitSource) : []));
    this.faces.set(shown.slice(0, FACES));
  }

  protected async uploadImage(person: Person): Promise<void> {
    const answer = await this.modals.open(
      profileImageSlides,
      { contactArray: [person], showSkip: false },
      { cssClass: 'modal-fullscreen' },
    );
    if (answer) {
      this.profileImage.set(answer[0]);
    }
  }

  protected async goBack(): Promise<void> {
    this.forget();
    const { clubService } = this.account;
    if (this.account.getCurrentUser().userAccountId) {
      this.entrance.wear(clubService.getCurrentClub());
      await this.navigation.navigateBack('/app/dashboard', { animated: false });
    } else {
      this.entrance.wear({});
      await this.navigation.navigateBack('/teamCode');
    }
  }

  protected async joinOther(): Promise<void> {
    this.forget();
    await this.navigation.navigateBack('/teamCode');
  }

  private forget(): void {
    this.teams.teamData = undefined;
    this.teams.teamCode = '';
  }

  private async checkPrivacyAndContinue(): Promise<void> {
    const team = this.teamData();
    if (!team) return;

    if (this.account.getCurrentUser().userAccountId) {
      // This code loads the chats and the address book, which people without an account don't need.
      const { AskForPlaceService } = await import('../data/ask-for-place.service');
      if (await this.injector.get(AskForPlaceService).ask(team)) return this.forget();
    }
    const { contactLabel, dravoVoucher } = team;
    const { club } = dravoVoucher;
    this.register.regGroup = contactLabel && { ...contactLabel, club, depthIndex: 0 };
    await this.navigation.navigateForward(['/club/register', club]);
  }
}
