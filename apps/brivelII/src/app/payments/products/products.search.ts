/*
 * Holds the search entries of the products area as plain data, without any logic. The first entry
 * stands for the products tool itself, and the others are help topics on instalments and ticket
 * sales, which name a permission in `needs`. An entry points to its target either with `tool` or,
 * for tickets, with `opens` and a function name.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * `satisfies` checks the entries against `SearchEntry` but keeps their exact types, so a misspelt
 * key fails to compile. In `words`, commas separate the phrases, in English and Spanish. The line
 * breaks and indentation of the template strings are part of the text, so a new phrase needs its
 * own comma, also at the end of a line.
 */
export default [
  {
    name: 'products',
    title: 'adminMenu.products',
    icon: 'pricetags-outline',
    tool: 'products',
    askInstead: 'administrator',
    words: `
      prices, fees, membership price, change the price, sell a membership, new membership,
      fee for children, family membership, family discount, student price, concessions,
      create a product, sell shirts, what does it cost, season ticket, pass, set the price, new price,
      create membership, types of membership, add a jacket to the shop, sell jackets,
      sell club clothing, shop, season fee, price list, adult membership and child membership, product,
      discount for siblings, early bird discount, early booking price, cheaper until a certain day,
      precio de la cuota, cambiar el precio, vender una cuota, cuota nueva, cuota infantil,
      cuota familiar, descuento para hermanos, precio de estudiante, vender camisetas, abono,
      poner precio, lista de precios, crear cuota, tipos de cuota, vender chaquetas, artículos, producto,
      descuento por reserva anticipada,
      raise the fee, change the yearly fee, fees for next season, half-year fee, subir la cuota, cambiar la cuota, cuota de medio año
    `,
  },
  {
    name: 'instalments',
    icon: 'calendar-outline',
    tool: 'products',
    needs: ['canEditProducts'],
    isHelp: true,
    askInstead: 'administrator',
    words: `
      monthly payments, pay in ten parts, payment plan, pay the yearly fee monthly, spread the cost,
      split the fee, rates, pay monthly, ten payments, yearly fee in ten parts, allow instalments,
      partial payments,
      pagos mensuales, pagar en diez partes, plan de pago, fraccionar la cuota, pagar mes a mes,
      pagos parciales, pagar cada mes, diez pagos
    `,
  },
  {
    name: 'sellTickets',
    icon: 'ticket-outline',
    opens: { funcName: 'addEvent' },
    needs: ['canEditProducts'],
    isHelp: true,
    askInstead: 'administrator',
    words: `
      sell 60 tickets, winter ball, two prices, box office, dinner tickets, limited places, paid event,
      fundraiser, party tickets, event tickets, ticket sales, charge entry, max four tickets each,
      ticket shop,
      vender entradas, cena del club, baile, dos precios, plazas limitadas, evento de pago, rifa,
      venta de entradas, cobrar entrada
    `,
  },
] satisfies SearchEntry[];
