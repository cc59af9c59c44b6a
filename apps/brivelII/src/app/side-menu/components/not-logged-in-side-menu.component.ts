/*
 * Offers visitors two ways out of the menu. Website targets replace the whole app with a new
 * document, while app pages open through Ionic's navigation after the menu has closed.
 */
import { Component, inject } from '@angular/core';
import { AppNameService } from '@app/platform/data/app-name.service';
import { closeOutline } from '@app/platform/data/first-icons';
import { toExternalUrl } from '@app/platform/data/urls';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { MenuController } from '@ionic/angular/menu-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';

/**
 * The keys are also the only targets that `nav()` accepts, so a new entry here extends its
 * parameter type.
 */
const websitePaths = { home: '/', support: '/bweb/support/index.jsp', blog: '/bweb/blog/index.jsp' };

/** The menu for visitors in a browser, with information about Brivel and a button to sign in. */
@Component({
  selector: 'app-not-logged-in-side-menu',
  imports: [ionic, TranslatePipe],
  templateUrl: './not-logged-in-side-menu.component.html',
  styleUrl: './not-logged-in-side-menu.component.css',
})
export class NotLoggedInSideMenuComponent {
  private readonly menu = inject(MenuController);
  private readonly navigation = inject(NavController);

  /**
   * The result of `toExternalUrl` only serves as a condition. If it is truthy, the field holds the
   * configured address itself and not the converted one.
   */
  protected readonly websiteUrl = toExternalUrl(Environment.publicSite) && Environment.publicSite;
  protected readonly hasFeatures = inject(AppNameService).isBrivel();

  constructor() {
    addIcons({ closeOutline });
  }

  protected async onCancel(): Promise<void> {
    await this.menu.close();
  }

  protected nav(target: keyof typeof websitePaths): void {
    location.assign(this.websiteUrl + websitePaths[target]);
  }

  protected async openPage(page: string): Promise<void> {
    // Waits until the menu has closed, so that the navigation starts afterwards.
    await this.menu.close();
    await this.navigation.navigateForward(page);
  }
}
