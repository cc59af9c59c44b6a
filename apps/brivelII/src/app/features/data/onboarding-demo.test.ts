/*
 * Follows a guide from its tab and title to the page that is loaded, with stubs in place of the
 * language, the website's pages and the layouts. Each lookup sets the active tab first and then
 * asks for the page of that state, as the two steps are separate in the service.
 */
import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { SitesPagesService } from '@app/website/data/sites-pages.service';
import { expect, it } from 'vitest';
import { FeaturesService } from './features.service';
import { OnboardingDemoService } from './onboarding-demo.service';

it('finds the guides of a tab, and adds the preview only once', async () => {
  // The only page that the stub knows, so a guide is found only if its address is `products`.
  const products = { url: 'products', data: { srcUrl: 'help/products' } };
  TestBed.configureTestingModule({
    providers: [
      { provide: LanguageService, useValue: { current: () => 'en' } },
      { provide: SitesPagesService, useValue: { loadBrivelPages: async () => [products] } },
      { provide: FeaturesService, useValue: { getLayout: async () => ({ subPages: [] }) } },
    ],
  });
  const demos = TestBed.inject(OnboardingDemoService);
  const guide = async (mainTab: string, subTab: string) => {
    demos.setActiveTab(mainTab, subTab);
    return (await demos.getPage(demos.activeTabSubject.value))?.reportPage;
  };

  expect(await guide('Payments', 'Creating products')).toBe(products);
  // This title exists, but its address `collectMatchFees` isn't among the loaded pages.
  expect(await guide('Payments', 'Assigning products')).toBeUndefined();
  // Titles are searched only within their own tab, and this tab has no guides.
  expect(await guide('Communication', 'Creating products')).toBeUndefined();

  demos.addPreview();
  demos.addPreview();
  expect(demos.tabs.filter(({ tabName }) => tabName === 'Preview')).toHaveLength(1);
  // The preview takes the guide's name from the URL at the time of the lookup, so the URL must be
  // changed before it.
  history.replaceState({}, '', '?page=products');
  expect(await guide('Preview', '')).toBe(products);
});
