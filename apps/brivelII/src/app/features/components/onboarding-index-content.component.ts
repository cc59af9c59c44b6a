/*
 * Decides from the active tab whether to show a description or a guide, and loads the guide when
 * one is needed. Tab changes and retries run through one stream into the guide signal, from which
 * the inputs for the guide's component are derived. Choosing a guide goes back through the demo
 * service, which is expected to hand down the new tab through the input.
 */
import { NgComponentOutlet } from '@angular/common';
import { Component, computed, inject, input, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { lazySignal } from '@app/shared/data/lazy-signal';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { pageReader } from '@app/website/website.screens';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { combineLatest, from, startWith, switchMap } from 'rxjs';
import { type ActiveDemoTab, type Guide, OnboardingDemoService } from '../data/onboarding-demo.service';

/** The help pages for tabs that have no guides. */
const helpKeyByTab: Record<string, string> = {
  Communication: 'chats',
  Availability: 'availability',
  Websites: 'website',
};

/** The content of a tab in the demos: a description with a list of guides, or the guide that the person has opened. */
@Component({
  selector: 'app-onboarding-index-content',
  imports: [ionic, NgComponentOutlet, TranslatePipe],
  templateUrl: './onboarding-index-content.component.html',
  styleUrl: './onboarding-index-content.component.css',
})
export class OnboardingIndexContentComponent {
  private readonly onboardingDemos = inject(OnboardingDemoService);
  private readonly tutorials = inject(TutorialOpenerService);

  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  readonly activeTabObj = input.required<ActiveDemoTab>();

  /**
   * The main tab 'Preview' is itself a guide, so it needs no subtab.
   */
  protected readonly isGuide = computed(
    () => !!this.activeTabObj().subTab || this.activeTabObj().mainTab === 'Preview',
  );
  /**
   * Undefined for a main tab that isn't in the map.
   */
  protected readonly helpKey = computed(() => helpKeyByTab[this.activeTabObj().mainTab]);
  /**
   * The number itself isn't used. Raising it makes combineLatest emit again, so the same tab is
   * loaded once more.
   */
  protected readonly retryCount = signal(0);
  /**
   * startWith clears the previous guide at once, so it isn't shown under the new tab while
   * loading. switchMap ignores the answer for a tab that has been left.
   */
  private readonly guide = toSignal(
    combineLatest([toObservable(this.activeTabObj), toObservable(this.retryCount)]).pipe(
      switchMap(([tab]) => from(this.loadGuide(tab)).pipe(startWith(undefined))),
    ),
  );
  /**
   * The inputs for the component that shows a guide. Undefined while the guide is loading, and null if loading has
   * failed.
   */
  protected readonly guideInputs = computed(() => {
    // Passes undefined and null on unchanged, because they mean different things to the reader of
    // guideInputs.
    const guide = this.guide();
    if (!guide) return guide;
    return {
      page: guide.reportPage,
      templateData: guide.templateData,
      club: this.currentClub(),
      siteSettings: {},
      isGuide: true,
    };
  });
  protected readonly guideComponent = lazySignal(pageReader);

  /**
   * Also returns null for a tab without a guide. A missing page is turned from undefined into
   * null, as undefined would look like loading that never ends.
   */
  private async loadGuide(tab: ActiveDemoTab): Promise<Guide | null> {
    if (!this.isGuide()) return null;

    const guide = await this.onboardingDemos.getPage(tab);
    return guide ?? null;
  }

  protected setActiveTab(subTab: string): void {
    this.onboardingDemos.setActiveTab(this.activeTabObj().mainTab, subTab);
  }

  protected async openHelp(key: string): Promise<void> {
    await this.tutorials.openTutorial(key, '');
  }
}
