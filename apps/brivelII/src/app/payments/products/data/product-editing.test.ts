/*
 * Runs the product editing service against a simulated club whose data the tests can read and
 * change directly. Each test signs in, enters the club and takes products from the shop's map. To
 * imitate a second administrator, a test loads a product, replaces its entry in the map and then
 * saves the older copy. Saves and deletions are started first, then the fake clock moves on, and
 * only then is the result awaited.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import type { Product } from '@common/wire/payments/products';
import { beforeEach, expect, it, vi } from 'vitest';
import { ledgerOf } from '../../../../../../server/src/payments/invoices/ledger';
import { shopOf } from '../../../../../../server/src/payments/products/shop';
import { signIn } from '../../../../../../server/src/testing/device';
import { ProductEditingService } from './product-editing.service';

// With fake timers, no timeout fires until a test advances the clock.
beforeEach(() => vi.useFakeTimers());

async function open(name: string) {
  const device = await signIn(name);
  const editing = TestBed.inject(ProductEditingService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const products = [...shopOf(device.world)('saltmarsh').products.values()];
  // The highest season id counts as the running season. The club's data must also hold a product
  // with a lower id, or earlier would be undefined.
  const running = Math.max(...products.map(({ clubSeasonId }) => clubSeasonId));
  const earlier = products.find(({ clubSeasonId }) => clubSeasonId < running)!;
  return { editing, running, earlier, world: device.world };
}

it('edits a product in its own season, and creates new ones in the current season', async () => {
  const { editing, running, earlier } = await open('Gwenllian Prys-Abercrombie');
  expect(await editing.load(String(earlier.stripeProductId))).toMatchObject({
    currentSeason: { clubSeasonId: earlier.clubSeasonId },
  });
  // A text that isn't all digits stands for a new product, so load takes the current season
  // instead of looking one up.
  expect(await editing.load('membership')).toMatchObject({ currentSeason: { clubSeasonId: running } });
});

it('lets a treasurer add products, but not change them', async () => {
  const { editing, earlier } = await open('Bo Li');
  // They get all fields at once, because they can't add anything later.
  expect(await editing.load('membership', true)).toMatchObject({ product: { fastMode: false } });
  // The exact value matters: false means that the right is missing, while undefined would mean
  // that there is no such product.
  expect(await editing.load(String(earlier.stripeProductId))).toBe(false);
});

it('keeps what another administrator has changed meanwhile', async () => {
  const { editing, world } = await open('Gwenllian Prys-Abercrombie');
  const { products } = shopOf(world)('saltmarsh');
  const hoodie = [...products.values()].find(({ title }) => title === 'Club hoodie')!;
  const { stripeProductId: id } = hoodie;
  const setup = await editing.load(String(id));
  if (!setup) throw new Error('It is not there');
  // The entry is replaced, not changed in place, so hoodie still shows the state before. Its cost
  // stays the same here: the new instalments alone are enough to conflict with the edited price.
  products.set(id, { ...hoodie, description: 'Softer', instalmentCount: 2, instalmentCost: 16 });
  const displayOptions = setup.product.displayOptions ?? {};
  const save = () => editing.save({ ...setup.product, displayOptions, cost: 35, costCash: 35 }, setup.stored);
  // Both administrators have changed the price.
  const asked = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  const left = save();
  await vi.advanceTimersByTimeAsync(1000);
  expect(await left).toBe(false);
  // After a refusal, the server keeps what the other administrator saved, including the two
  // instalments.
  expect(products.get(id)).toMatchObject({ cost: hoodie.cost, instalmentCount: 2 });
  asked.mockResolvedValue(true);
  const saved = save();
  await vi.advanceTimersByTimeAsync(1000);
  // The description comes from the other administrator, as only they changed it. The confirmed
  // price replaces the terms as a whole, so the count goes from 2 back to 1 along with the cost of
  // 35.
  expect(await saved).toMatchObject({ description: 'Softer', cost: 35, instalmentCount: 1 });
  expect(products.get(id)).toMatchObject({ description: 'Softer', cost: 35, title: 'Club hoodie' });
});

it('restores a product that was deleted meanwhile, if the user confirms it', async () => {
  const { editing, world } = await open('Gwenllian Prys-Abercrombie');
  const { products } = shopOf(world)('saltmarsh');
  const hoodie = [...products.values()].find(({ title }) => title === 'Club hoodie')!;
  const { stripeProductId: id } = hoodie;
  const setup = await editing.load(String(id));
  if (!setup) throw new Error('It is not there');
  // The copy in setup.stored is still active. This difference is how the save notices that the
  // deletion happened meanwhile.
  products.set(id, { ...hoodie, deletedTimestamp: Date.now() });
  const asked = vi.spyOn(TestBed.inject(AlertsService), 'confirm');
  // The refusal has to come first. It leaves the product deleted, so the second round meets the
  // same question, whereas a restored product would no longer raise it.
  for (const isWanted of [false, true]) {
    asked.mockResolvedValueOnce(isWanted);
    const saved = editing.save({ ...setup.product, cost: 35, costCash: 35 }, setup.stored);
    await vi.advanceTimersByTimeAsync(1000);
    expect(!!(await saved)).toBe(isWanted);
    expect(products.get(id)).toMatchObject(
      isWanted ? { deletedTimestamp: -1, cost: 35 } : { cost: hoodie.cost },
    );
  }
});

it('keeps the price of a concession that another administrator has changed meanwhile', async () => {
  const { editing, world } = await open('Gwenllian Prys-Abercrombie');
  const { products } = shopOf(world)('saltmarsh');
  const hoodie = [...products.values()].find(({ title }) => title === 'Club hoodie')!;
  const { stripeProductId: id } = hoodie;
  const setup = await editing.load(String(id));
  if (!setup) throw new Error('It is not there');
  // Returns a copy with a new price for the one concession with this title, and leaves the given
  // product untouched.
  const priced = (product: Product, title: string, cost: number): Product => ({
    ...product,
    concessionaryProducts: product.concessionaryProducts.map((row) =>
      row.title === title ? { ...row, cost, costCash: cost } : row,
    ),
  });
  products.set(id, priced(hoodie, 'Large', 36));
  const teams = world
    .teamsOf('saltmarsh')
    .slice(0, 1)
    .map(({ teamId }) => teamId);
  // The two administrators change different rows, Small to 28 and Large to 36, so both prices
  // should survive. The teams are set on the product only, and saving passes them on to its
  // concessions.
  const mine = { ...priced(setup.product, 'Small', 28), boughtContactLabelIds: teams };
  const saved = editing.save(mine, setup.stored);
  await vi.advanceTimersByTimeAsync(1000);
  // Buyers with a concession join the same teams.
  expect((await saved) && products.get(id)?.concessionaryProducts).toMatchObject([
    { title: 'Small', cost: 28, boughtContactLabelIds: teams },
    { title: 'Large', cost: 36, costCash: 36, boughtContactLabelIds: teams },
  ]);
});

it('tells an administrator who changes a price that members still owe the old one', async () => {
  const { editing, running, world } = await open('Gwenllian Prys-Abercrombie');
  // This creates the demo’s invoices, with the prices before the change.
  ledgerOf(world)('saltmarsh');
  // The season is part of the search because the unpaid invoices are loaded for the season of the
  // saved product.
  const junior = [...shopOf(world)('saltmarsh').products.values()].find(
    ({ title, clubSeasonId }) => title === 'Junior membership' && clubSeasonId === running,
  )!;
  const messages = vi.spyOn(TestBed.inject(AlertsService), 'showMessage').mockResolvedValue();
  const save = async (changes: Partial<Product>) => {
    // Each save loads the product again, so the second change is compared with the result of the
    // first.
    const setup = await editing.load(String(junior.stripeProductId));
    if (!setup) throw new Error('It is not there');
    const saved = editing.save({ ...setup.product, ...changes }, setup.stored);
    // The message about old prices isn't awaited by the save itself. The clock must move far
    // enough for the invoices to load before the expectations run.
    await vi.advanceTimersByTimeAsync(2000);
    expect(await saved).toMatchObject(changes);
  };

  await save({ description: 'For everybody under 18' });
  // This check must come before the price change, because the spy keeps its calls from both saves.
  expect(messages).not.toHaveBeenCalled();
  await save({ cost: 9.5, costCash: 9.5 });
  expect(messages).toHaveBeenCalledWith(expect.anything(), 'productEditor.oldPrice.message');
});

it('says how many members still owe a product before it is deleted', async () => {
  const { editing, running, world } = await open('Gwenllian Prys-Abercrombie');
  const products = [...shopOf(world)('saltmarsh').products.values()];
  const findProduct = (name: string) =>
    products.find(({ title, clubSeasonId }) => title === name && clubSeasonId === running)!;
  // Declining the question keeps both products, and makes delete return false.
  const asked = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  // The spy only records the calls, so the real texts are still used. The keys show which
  // sentences went into the question.
  const text = vi.spyOn(TestBed.inject(LanguageService), 'text');
  const owedText = ['manageClub.editProduct.deleteProductOwed', expect.anything()] as const;
  const askToDelete = async (name: string) => {
    const answer = editing.delete(findProduct(name));
    await vi.advanceTimersByTimeAsync(2000);
    expect(await answer).toBe(false);
  };

  // Nobody owes this product, so its question leaves out the sentence about debts. It goes first
  // because the recorded calls add up.
  await askToDelete('Adult membership in instalments');
  expect(text).not.toHaveBeenCalledWith(...owedText);
  await askToDelete('Junior membership');
  expect(text).toHaveBeenCalledWith(...owedText);
  // Both deletions did ask, so the missing sentence in the first case isn't due to a missing
  // question.
  expect(asked).toHaveBeenCalledTimes(2);
});
