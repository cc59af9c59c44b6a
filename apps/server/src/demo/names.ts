/** The first names and family names of the demo’s people. */
export const womensNames =
  `Aisha Alba Amara Beatriz Bethan Chloe Dafne Ewa Fatou Freya Grace Hana Ines Isla Jana Kemi Kiran Leonie
Lucía Magda Mei Milena Nadia Nia Niamh Olena Orla Paloma Parisa Rhiannon Rosa Saoirse Shanice Siobhán Sunniva Tamsin Thandi
Urszula Valentina Yasmin Yuki Zainab Zoë Abigail Carys Delphine Esther Gabriela Harriet Imogen`.split(/\s+/);

/**
 * Spaces and line breaks both separate names, so the layout of the text does not matter, but a
 * name cannot contain a space. White space just inside the backticks would add an empty name to
 * the list.
 */
export const mensNames =
  `Ade Alfie Andrzej Arjun Bilal Callum Cormac Dai Dmytro Emeka Enzo Farhan Finn Gareth Giorgos Hamza Hugo Idris
Iker Jakub Jamal Jun Kofi Kwame Lars Leandro Luca Mihai Mohammed Nikhil Oisín Oscar Pablo Piotr Rafa Rhys Ruairí Samuel Stefan
Tadhg Tariq Theo Tobias Umar Viktor Wei Yusuf Zac Benedict Joaquín`.split(/\s+/);

/**
 * The split is on white space only, so `Bryn-Jones` stays one name. The apostrophe in `O’Brien` is
 * the curved sign, so a comparison with a straight one fails. The other letters are also stored
 * with their accents.
 */
export const familyNames =
  `Abara Acheampong Akhtar Almeida Anand Baines Balogun Barrowclough Bianchi Bojko Bryn-Jones Campbell
Castellanos Chaudhry Chen Cruickshank Dąbrowski Davies Delacroix Diallo Douglas Eriksen Evans Farooqi Featherstonehaugh Fernández
Fitzgerald Fofana Gallagher García Georgiou Ghosh Greenhalgh Hashimoto Hassan Hughes Ibrahim Iwu Jankowska Jefferson Kaur Kelly
Kovács Lindqvist Llewellyn Macdonald Mahlangu Marsh Mbeki Mendoza Moreau Mukherjee Murphy Ndiaye Nguyen Novák O’Brien O’Sullivan
Okafor Olsen Osei Park Patel Pereira Petrov Pritchard Quigley Rahman Ramírez Rossi Ryan Sato Schofield Sharma Silva Singh Sørensen
Stewart Suleiman Tanaka Thistlethwaite Thompson Trevithick Uddin Vega Walsh Wąsik Williams Wong Yıldız Zieliński`.split(
    /\s+/,
  );
