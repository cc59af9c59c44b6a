/** Popular shops that take part in the rewards. Their logos are in `assets/brands`. */
export const retailers = [
  { name: 'Nike', file: 'nike', address: 'https://www.nike.com' },
  { name: 'Adidas', file: 'adidas', address: 'https://www.adidas.co.uk' },
  { name: 'Morrisons', file: 'morrisons', address: 'https://groceries.morrisons.com' },
  { name: 'Under Armour', file: 'under_armour', address: 'https://www.underarmour.co.uk' },
  { name: 'ASOS', file: 'asos', address: 'https://www.asos.com' },
  { name: 'Boots', file: 'boots', address: 'https://www.boots.com' },
  { name: 'New Balance', file: 'new_balance', address: 'https://www.newbalance.co.uk' },
  { name: 'MAC Cosmetics', file: 'mac_cosmetics', address: 'https://www.maccosmetics.co.uk' },
  { name: 'SONOS', file: 'sonos', address: 'https://www.sonos.com' },
  { name: 'Hotel Chocolat', file: 'hotel_chocolat', address: 'https://www.hotelchocolat.com' },
  { name: 'Moonpig', file: 'moonpig', address: 'https://www.moonpig.com' },
  { name: 'Levi’s', file: 'levis', address: 'https://www.levi.com' },
  { name: 'Sports Direct', file: 'sports_direct', address: 'https://www.sportsdirect.com' },
  { name: 'Dr Martens', file: 'dr_martens', address: 'https://www.drmartens.com' },
  { name: 'Pandora', file: 'pandora', address: 'https://uk.pandora.net' },
  { name: 'Ray-Ban', file: 'ray_ban', address: 'https://www.ray-ban.com' },
];
