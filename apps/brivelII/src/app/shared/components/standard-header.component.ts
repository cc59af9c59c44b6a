import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router, RouterLink } from '@angular/router';
import { escapeTypedBrackets } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { tryGoBack } from '../data/go-back';
import { SafePipe } from '../pipes/safe.pipe';
import { ProfileMenuButtonComponent } from './profile-menu-button.component';

/** The content of a page's `ion-header`: a back button and the title. Child elements appear as further buttons. */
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
  /** The title as HTML. Brackets in a name such as "Juniors <U12" are escaped, because they don't begin a tag. */
  protected readonly titleHtml = computed(() => escapeTypedBrackets(this.title()));
  readonly subtitle = input('');
  readonly backButton = input(false);
  readonly neverBackButton = input(false);
  /** Hides the back button on wide screens, where the previous list stays visible beside the page. */
  readonly besideList = input(false, { transform: booleanAttribute });
  readonly showProfile = input(false);
  /** For a page with several steps: what the back button does first. */
  readonly goToPreviousStep = input<() => void>();
  /** The address that the back button opens if no other page was open before. */
  readonly defaultHref = input<string>();

  /**
   * The translation key for the name of the parent page, such as "Settings". On wide screens, a link with this name
   * replaces the back button. It leads to `defaultHref`.
   */
  readonly parentTitleKey = input('');

  private readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  protected readonly showParentLink = computed(() => !!this.parentTitleKey() && !this.isMobile());
  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });

  /**
   * Goes back one step within the page or its modal. If that isn't possible, it opens the previous page, then
   * `defaultHref`, and otherwise the tab to which this page belongs.
   */
  async universalBack(): Promise<void> {
    const goToPreviousStep = this.goToPreviousStep();
    if (goToPreviousStep) return goToPreviousStep();

    const canGoBackInModal = await this.stack?.canGoBack();
    if (canGoBackInModal) {
      await this.stack?.pop();
      return;
    }

    const currentUrl = this.router.url;
    const hasGoneBack = await tryGoBack(this.router, this.navigation);
    if (hasGoneBack) return;

    // A page within the tab "/app/dashboard" has an address such as "/app/dashboard/s/events/open/7".
    const tabEnd = currentUrl.indexOf('/s/');
    const tabUrl = tabEnd === -1 ? '' : currentUrl.slice(0, tabEnd);
    await this.navigation.navigateRoot(this.defaultHref() ?? tabUrl);
  }
}
