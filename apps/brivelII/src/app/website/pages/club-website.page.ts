/*
 * Offers four cards, each leading to a first step: a webmaster, sponsors, match reports or a film.
 * The webmaster and reports steps first check the person's rights, and the sponsors step depends
 * on the kind of device. Sponsors and reports share one confirmation before their page opens.
 * People who make themselves webmaster are saved as such first, and go to the website once their
 * new right has arrived.
 */
import { Component, inject } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { FeatureCardComponent } from '@app/shared/components/feature-card.component';
import { MobileHeaderSearchComponent } from '@app/shared/components/mobile-header-search.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom } from 'rxjs';

/** Explains the first steps to a website, for administrators of clubs without one. */
@Component({
  selector: 'app-club-website',
  imports: [ionic, FeatureCardComponent, MobileHeaderSearchComponent, TranslatePipe],
  template: `
    <app-mobile-header-search usesCondense heading="tabs.website" currentTab="manage" />
    <ion-content>
      <section>
        <h2>{{ 'website.landing.title' | translate }}</h2>
        <p>{{ 'website.landing.text' | translate }}</p>
        <div class="cards">
          <app-feature-card
            clickable
            heading="website.landing.assign"
            desc="website.landing.assignMore"
            (click)="startAssignWebmaster()"
          >
            <ion-icon name="person-add-outline" />
          </app-feature-card>
          <app-feature-card
            clickable
            heading="website.landing.sponsors"
            desc="website.landing.sponsorsMore"
            (click)="startSponsors()"
          >
            <ion-icon name="star-outline" />
          </app-feature-card>
          <app-feature-card
            clickable
            heading="website.landing.reports"
            desc="website.landing.reportsMore"
            (click)="startMatchReports()"
          >
            <ion-icon name="football-outline" />
          </app-feature-card>
          <app-feature-card
            clickable
            heading="website.landing.film"
            desc="website.landing.filmMore"
            (click)="play()"
          >
            <ion-icon name="play-circle-outline" />
          </app-feature-card>
        </div>
      </section>
    </ion-content>
  `,
  styles: `
    h2 {
      font: var(--kit-page);
    }
    .cards {
      display: grid;
      grid-template-columns: repeat(auto-fill, minmax(260px, 1fr));
      gap: var(--space-3);
    }
  `,
})
export class ClubWebsitePage {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly moreInfo = inject(MoreInfoService);
  /**
   * Determined once, when the page is created, so resizing the window later changes neither the
   * paths nor the sponsors step. A native app counts as a phone at any screen size.
   */
  private readonly isPhone = inject(PlatformService).isNative || inject(ResolutionService).isMobileResolution;
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly rights = inject(RightsService);

  /**
   * On a phone, the club roles open at /app/manage/clubRoles, elsewhere at
   * /app/manage/md/clubRoles. This field needs isPhone, so it must stay below it.
   */
  private readonly managementUrl = `/app/manage${this.isPhone ? '' : '/md'}`;

  /** Returns whether the person may set up the club. If not, a message explains this. */
  private checkRights(): boolean {
    // Reads the rights at the moment of the tap. The message isn't awaited, so the caller gets its
    // false at once and can stop while the message is still showing.
    const { canSetUpClub } = this.rights.rights();
    if (!canSetUpClub) {
      void this.alerts.showMessage('website.landing.notYours', 'website.landing.notYoursMore');
    }
    return canSetUpClub;
  }

  protected async startAssignWebmaster(): Promise<void> {
    if (!this.checkRights()) return;

    // The answer is the key of the chosen button, not its label. Cancelling matches neither check
    // below, so nothing happens.
    const answer = await this.alerts.ask('website.landing.assignHeader', 'website.landing.assignContinue', {
      cancel: 'Cancel',
      becomeWebmaster: 'website.landing.assignMe',
      chooseMember: 'Continue',
    });
    if (answer === 'chooseMember') {
      await this.navigation.navigateForward(`${this.managementUrl}/clubRoles`);
    }
    if (answer === 'becomeWebmaster') {
      await this.becomeWebmaster.run();
    }
  }

  /**
   * Makes the current user webmaster in three steps that depend on their order: save the role,
   * wait for the right, open the website.
   */
  private readonly becomeWebmaster = new Task(async () => {
    const { address, userAccountId } = this.account.getCurrentUser();
    // The role is stored on an address, so without one there is nothing to update.
    if (!address) return;

    // Only isWebmaster is listed in updateFields. The ids point to the person's own address and
    // account.
    const changes = {
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: { isWebmaster: true } },
    };
    const isSaved = await this.loader.withLoader(() => this.addressBook.updateProfileFields(changes));
    // Stop here after a failed save, or the code below would wait for a right that this save
    // didn't bring.
    if (!isSaved) return;

    // Wait for the new right, because only webmasters can open the next page.
    await firstValueFrom(this.rights.rightsChanges.pipe(filter(({ isWebmaster }) => isWebmaster)));
    // Makes the website the new root of the navigation, rather than a page on top of this one, so
    // going back doesn't lead to these first steps again.
    await this.navigation.navigateRoot('/app/website');
  });

  protected async startSponsors(): Promise<void> {
    // On a phone, the person only reads a message, and no page is opened.
    if (this.isPhone) {
      void this.alerts.showMessage('website.landing.addSponsors', 'website.landing.onDesktop');
    } else {
      await this.offerToOpen('sponsors', '/app/manage/sponsors');
    }
  }

  protected async startMatchReports(): Promise<void> {
    // The rights come first, so a person who may not set up the club sees that message instead of
    // the confirmation.
    if (this.checkRights()) {
      await this.offerToOpen('reports', `${this.managementUrl}/editClubDetails`);
    }
  }

  protected async play(): Promise<void> {
    await this.moreInfo.previewVideo(Environment.websiteFilm, 'vimeo');
  }

  /** Explains the next step to a website, and opens its page if the person wants to continue. */
  private async offerToOpen(step: 'sponsors' | 'reports', pageUrl: string): Promise<void> {
    // The translation keys are put together from the step: 'reports' gives
    // website.landing.reportsHeader and website.landing.reportsContinue. A new step therefore
    // needs both texts, and a search for the full key doesn't find this use.
    const header = `website.landing.${step}Header`;
    const explanation = `website.landing.${step}Continue`;
    const wantsToContinue = await this.alerts.confirm(header, explanation, 'Continue');
    if (wantsToContinue) {
      await this.navigation.navigateForward(pageUrl);
    }
  }
}
