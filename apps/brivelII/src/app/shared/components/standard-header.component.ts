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

/** The content of a page's `ion-header`: a back button and the title. More buttons go inside. */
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

  /** The title, which may contain HTML. */
  readonly title = input('');
  /** The title as HTML. A name such as "Juniors <U12" also appears in full. */
  protected readonly titleHtml = computed(() => escapeTypedBrackets(this.title()));
  /** A second line below the title. */
  readonly subtitle = input('');
  readonly backButton = input(false);
  readonly neverBackButton = input(false);
  /** Hides the back button while the list to which it leads is visible beside the page. */
  readonly besideList = input(false, { transform: booleanAttribute });
  readonly showProfile = input(false);
  /** Goes back one step within the page, for pages with several steps. */
  readonly goToPreviousStep = input<() => void>();
  /** The address to which the back button leads if no other page was open before. */
  readonly defaultHref = input<string>();

  /**
   * The name of the area above this page, as a translation key. On wide screens, it becomes a link to `defaultHref` and
   * replaces the back button.
   */
  readonly parentTitleKey = input('');

  private readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  protected readonly showParentLink = computed(() => !!this.parentTitleKey() && !this.isMobile());
  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });

  /**
   * Goes back within the page, then within the modal, then to the previous page. If there is none, it opens
   * `defaultHref` or the tab to which this page belongs.
   */
  async universalBack(): Promise<void> {
    const stepBack = this.goToPreviousStep();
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
