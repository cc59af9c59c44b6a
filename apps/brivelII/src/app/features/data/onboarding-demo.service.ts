import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { SitesPagesService } from '@app/website/data/sites-pages.service';
import { Environment } from '@common/environment';
import type { PageLayout, SitePage } from '@common/wire/website';
import { BehaviorSubject, firstValueFrom } from 'rxjs';
import { FeaturesService } from './features.service';

export interface DemoTab {
  tabName: string;
  /** Step-by-step guides, each a page of the product's website. */
  subHeaders: { title: string; url: string }[];
}

export interface ActiveDemoTab {
  /** The name of a tab, or "Welcome". */
  mainTab: string;
  /** The title of the open guide; empty for the tab's own page. */
  subTab: string;
  subHeaders: DemoTab['subHeaders'];
}

export interface Guide {
  reportPage: SitePage;
  templateData: PageLayout;
}

const start: ActiveDemoTab = { mainTab: 'Welcome', subTab: '', subHeaders: [] };

/** A tour of the app's main features that administrators take at their own pace. */
@Injectable({ providedIn: 'root' })
export class OnboardingDemoService {
  private readonly features = inject(FeaturesService);
  private readonly language = inject(LanguageService);
  private readonly pages = inject(SitesPagesService);

  readonly tabs: DemoTab[] = [
    { tabName: 'Communication', subHeaders: [] },
    {
      tabName: 'Payments',
      subHeaders: [
        { title: 'Set up payment accounts', url: 'collectingPaymentswithPaymentAccounts' },
        { title: 'Creating products', url: 'products' },
        { title: 'Assigning products', url: 'collectMatchFees' },
        { title: 'Using the Payment Center', url: 'paymentsCenter' },
      ],
    },
    { tabName: 'Availability', subHeaders: [] },
    { tabName: 'Websites', subHeaders: [] },
    { tabName: 'Fundraising', subHeaders: [] },
  ];
  readonly activeTabSubject = new BehaviorSubject(start);

  setActiveTab(mainTab: string, subTab: string): void {
    const subHeaders = this.tabs.find(({ tabName }) => tabName === mainTab)?.subHeaders ?? [];
    this.activeTabSubject.next({ mainTab, subTab, subHeaders });
  }

  clear(): void {
    this.activeTabSubject.next(start);
  }

  /** For who writes a guide: a tab that shows the page named in the address. */
  addPreview(): void {
    if (!this.tabs.some(({ tabName }) => tabName === 'Preview')) {
      this.tabs.push({ tabName: 'Preview', subHeaders: [] });
    }
  }

  async loadPage(url: string): Promise<SitePage | undefined> {
    const isEnglish = this.language.current() === 'en';
    const pages = await (isEnglish
      ? this.pages.loadPages(undefined, Environment.brivelDravoVoucherId, true)
      : this.loadTranslatedPages());
    return pages ? pages.find((page) => page.url === url) : undefined;
  }

  /** Other languages have a list of their own. */
  private async loadTranslatedPages(): Promise<SitePage[]> {
    await this.features.load();
    return firstValueFrom(this.features.getInfoPages());
  }

  /** Nothing when there is no such guide, or it can't be read now. */
  async getPage({ mainTab, subTab }: ActiveDemoTab): Promise<Guide | undefined> {
    const tab = this.tabs.find(({ tabName }) => tabName === mainTab);
    const url =
      tab?.tabName === 'Preview'
        ? new URLSearchParams(location.search).get('page')
        : tab?.subHeaders.find(({ title }) => title === subTab)?.url;
    const reportPage = url ? await this.loadPage(url) : undefined;
    const templateData = reportPage && (await this.features.getLayout(reportPage).catch(() => undefined));
    return templateData && { reportPage, templateData };
  }
}
