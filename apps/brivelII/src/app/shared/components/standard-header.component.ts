import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router, RouterLink } from '@angular/router';
import { escapeTypedBrackets } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { tryGoBack } from '../data/go-back';
import { SafePipe } from '../pipes/safe.pipe';
import { ProfileMenuButtonComponent } from './profile-menu-button.component';

/** The top of a page, for an `ion-header`: the way back, its title, and the buttons that stand inside. */
@Component({
  selector: 'app-standard-header',
  imports: [ionic, ProfileMenuButtonComponent, RouterLink, SafePipe, TranslatePipe],
  templateUrl: './standard-header.component.html',
  styles: `
    .below a {
      color: var(--ink-soft);
      text-decoration: none;
    }
    .below ion-icon {
      vertical-align: -2px;
    }
    h1:has(+ p) {
      font: var(--kit-title);
    }
    p {
      color: var(--ink-soft);
      font: var(--text-note);
    }
  `,
})
export class StandardHeaderComponent {
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly stack = inject(IonNav, { optional: true });

  /** May carry formatting. */
  readonly title = input('');
  /** It may be the name of a section or a product, too: "Juniors <U12" loses nothing. */
  protected readonly markup = computed(() => escapeTypedBrackets(this.title()));
  /** A second line below it. */
  readonly note = input('');
  readonly backButton = input(false);
  readonly neverBackButton = input(false);
  /** Where its list stands beside the page there is no way back to it. */
  readonly besideList = input(false, { transform: booleanAttribute });
  readonly showProfile = input(false);
  /** Leads back within the page, before it is left. */
  readonly stepBack = input<() => void>();
  /** Where "back" leads when no page was open before this one. */
  readonly defaultHref = input<string>();

  /** The name of the area that the page belongs to: on a wide window it leads back there, to `defaultHref`. */
  readonly above = input('');

  private readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  protected readonly isBelow = computed(() => !!this.above() && !this.isMobile());
  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });

  /** Back in the modal's own pages, else to the page before, else up to the tab that this page stands beside. */
  async universalBack(): Promise<void> {
    const stepBack = this.stepBack();
    if (stepBack) return stepBack();
    if (await this.stack?.canGoBack()) {
      await this.stack?.pop();
      return;
    }

    const before = this.router.url;
    if (await tryGoBack(this.router, this.navigation)) return;

    const tab = before.includes('/s') ? before.slice(0, before.indexOf('/s')) : '';
    await this.navigation.navigateRoot(this.defaultHref() ?? tab);
  }
}
