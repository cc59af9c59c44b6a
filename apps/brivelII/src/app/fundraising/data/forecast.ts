/** The data about a club that its forecast depends on. */
export interface ForecastAnswers {
  noOfMembers: number;
  /** The number of junior members, or 0 if there are none. */
  noOfJuniors: number;
  ownClubhouse: boolean;
  sport: string;
}

/** The expected amounts in pounds. */
export interface ForecastTotals {
  fundraisingTotal: number;
  profitInPizza: number;
  giveShopProfit: number;
  webRewardsProfit: number;
  lotteryProfit: number;
}

/**
 * The assumptions behind the forecast, from the results of other clubs. Uptakes are shares of the members, and all
 * amounts are in pounds.
 */
export const assumptions = {
  pizzaNights: 12,
  pizzaProfit: 7.2,
  pizzaUptake: 0.19,
  ovenCost: 1500,
  giveShopUptake: 0.25,
  giveShopRevPerMember: 80,
  webRewardsUptake: 0.25,
  webRewardsRevPerMember: 15,
  lotteryUptake: 0.15,
  lotteryRevPerMember: 60,
};

/** Clubs for these sports have more evenings in their clubhouse. */
const summerSports = ['Cricket'];

export function calculateForecast({
  noOfMembers,
  noOfJuniors,
  ownClubhouse,
  sport,
}: ForecastAnswers): ForecastTotals {
  const known = assumptions;
  // Each junior also counts for their parents.
  const members = noOfMembers + 1.5 * noOfJuniors;
  const nights = known.pizzaNights * (summerSports.includes(sport) ? 1.5 : 1);
  const pizzas = 2 * known.pizzaUptake * members;
  const profitInPizza = ownClubhouse ? nights * known.pizzaProfit * pizzas - known.ovenCost : 0;
  const giveShopProfit = known.giveShopRevPerMember * known.giveShopUptake * members;
  const webRewardsProfit = known.webRewardsRevPerMember * known.webRewardsUptake * members;
  const lotteryProfit = known.lotteryRevPerMember * known.lotteryUptake * members;
  const fundraisingTotal = Math.max(0, profitInPizza) + giveShopProfit + webRewardsProfit + lotteryProfit;
  return { fundraisingTotal, profitInPizza, giveShopProfit, webRewardsProfit, lotteryProfit };
}
