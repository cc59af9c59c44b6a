import { Component, computed, inject, input, type OnInit } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ClubRecord } from '@common/wire/session';
import {
  IonBadge,
  IonButton,
  IonButtons,
  IonCard,
  IonContent,
  IonHeader,
  IonIcon,
  IonTitle,
  IonToolbar,
} from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { chatbubblesOutline, closeOutline, notificationsOutline, refreshOutline } from 'ionicons/icons';
import { ClubSwitchService, type ClubTarget } from '../data/club-switch.service';

/** All clubs of a person, the one that they used last first, with what is new in each. */
@Component({
  selector: 'app-change-club',
  imports: [
    ClubCrestComponent,
    IonBadge,
    IonButton,
    IonButtons,
    IonCard,
    IonContent,
    IonHeader,
    IonIcon,
    IonTitle,
    IonToolbar,
    TranslatePipe,
  ],
  templateUrl: './change-club.page.html',
  styleUrl: './change-club.page.css',
})
export class ChangeClubComponent extends ModalScreen<ClubRecord> implements OnInit {
  private readonly account = inject(UserAccountService);
  private readonly clubSwitch = inject(ClubSwitchService);
  private readonly offline = inject(OfflineCheckService);
  private readonly toast = inject(ToastService);

  readonly newClub = input<string>();

  private readonly clubs = toSignal(this.account.clubService.clubsSubscriber, { initialValue: [] });
  protected readonly current = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly clubsArray = computed(() =>
    [...this.clubs()].sort((one, other) => (other.clubLastUsed ?? 0) - (one.clubLastUsed ?? 0)),
  );

  protected readonly refresh = new Task(async () => {
    if ((await this.offline.checkNow()).offline) return;
    await this.account.getFreshUserDetails();
    await this.toast.presentToast('changeClub.refreshed');
  });

  constructor() {
    super();
    addIcons({ chatbubblesOutline, closeOutline, notificationsOutline, refreshOutline });
  }

  ngOnInit(): void {
    const club = this.clubs().find(({ club }) => club === this.newClub());
    if (club) void this.selectClub(club, 'home');
  }

  protected async selectClub(club: ClubRecord, target: ClubTarget): Promise<void> {
    await this.close(club);
    await this.clubSwitch.switchTo(club, target);
  }
}
