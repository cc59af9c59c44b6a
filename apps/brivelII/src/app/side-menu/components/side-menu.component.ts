import { Component, inject, Injector, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS, type MenuEntry } from '@app/area-slots';
import { UserAccountService } from '@app/session/data/user-account.service';
import {
  IonContent,
  IonIcon,
  IonItem,
  IonLabel,
  IonList,
  MenuController,
  NavController,
} from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { logOutOutline, refreshOutline } from 'ionicons/icons';
import { combineLatest, from, map, type Observable, of, startWith, switchMap } from 'rxjs';

/** The member's own menu. Areas add to it through their slots. */
@Component({
  selector: 'app-side-menu',
  imports: [IonContent, IonIcon, IonItem, IonLabel, IonList, TranslatePipe],
  templateUrl: './side-menu.component.html',
  styleUrl: './side-menu.component.css',
})
export class SideMenuComponent {
  private readonly injector = inject(Injector);
  private readonly menu = inject(MenuController);
  private readonly navigation = inject(NavController);
  private readonly userAccount = inject(UserAccountService);

  readonly logoutClicked = output();

  protected readonly user = toSignal(this.userAccount.currentUser, { requireSync: true });
  protected readonly club = toSignal(this.userAccount.clubService.currentClub, { requireSync: true });
  protected readonly entries = toSignal(
    combineLatest(
      inject(AREA_SLOTS).flatMap(({ menu }) => menu?.map((entry) => this.whileShown(entry)) ?? []),
    ).pipe(map((entries) => entries.filter((entry) => entry !== undefined))),
    { initialValue: [] },
  );

  constructor() {
    addIcons({ logOutOutline, refreshOutline });
  }

  private whileShown(entry: MenuEntry): Observable<MenuEntry | undefined> {
    const [name, svg] = entry.icon;
    addIcons({ [name]: svg });
    if (!entry.shown) return of(entry);
    return from(entry.shown(this.injector)).pipe(
      switchMap((shown) => shown),
      startWith(false),
      map((shown) => (shown ? entry : undefined)),
    );
  }

  protected async open({ open }: MenuEntry): Promise<void> {
    await this.menu.close();
    if (typeof open === 'string') await this.navigation.navigateRoot(open);
    else await open(this.injector);
  }

  protected async refresh(): Promise<void> {
    await this.menu.close();
    await this.userAccount.reinit();
  }

  protected async logout(): Promise<void> {
    await this.menu.close();
    this.logoutClicked.emit();
  }
}
