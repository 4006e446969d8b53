export const own = { name: 'Halewright Instruments', domain: 'halewright.example', city: 'Seattle', state: 'Washington' };

export interface Colleague {
  name: string;
  role: string;
}
/** The first of them is the user. */
export const colleagues: readonly Colleague[] = [
  { name: 'Elin Hale', role: 'Account manager' },
  { name: 'Idris Kaya', role: 'Field engineer' },
  { name: 'Callum Varga', role: 'Life sciences' },
  { name: 'Jonas Okafor', role: 'Account manager' },
  { name: 'Nora Moreau', role: 'Account manager' },
];

export interface Trade {
  industry: string;
  /** How firms of the trade call themselves. */
  nouns: readonly string[];
  /** Where they keep things cold. */
  places: readonly string[];
  goods: string;
}
export const trades: readonly Trade[] = [
  {
    industry: 'Seafood processing',
    nouns: ['Seafood', 'Fisheries', 'Cannery', 'Fish', 'Oysters', 'Shellfish'],
    places: ['blast freezer', 'ice store', 'quay cold room', 'packing hall'],
    goods: 'the catch',
  },
  {
    industry: 'Cold storage',
    nouns: ['Cold Storage', 'Cold Logistics', 'Freight', 'Warehousing', 'Ice', 'Depot'],
    places: ['loading dock', 'long hall', 'night store', 'high bay'],
    goods: 'other people’s pallets',
  },
  {
    industry: 'Dairy',
    nouns: ['Dairy', 'Creamery', 'Cheese', 'Milk', 'Yogurt', 'Butter'],
    places: ['ageing room', 'milk tank', 'brine room', 'loading bay'],
    goods: 'milk and cheese',
  },
  {
    industry: 'Pharma wholesale',
    nouns: ['Pharma Wholesale', 'Vaccines', 'Medical Supply', 'Pharmacy', 'Health Logistics', 'Dispensary'],
    places: ['vaccine fridge', 'quarantine store', 'cold vault', 'delivery van'],
    goods: 'vaccines and insulin',
  },
  {
    industry: 'Life sciences',
    nouns: ['Biologics', 'Labs', 'Diagnostics', 'Genomics', 'Research', 'Biobank'],
    places: ['minus 80 freezer', 'sample archive', 'incubator room', 'clean room'],
    goods: 'samples',
  },
  {
    industry: 'Orchards and produce',
    nouns: ['Orchards', 'Farms', 'Produce', 'Berries', 'Growers', 'Greens'],
    places: ['apple store', 'packing shed', 'pre-cooler', 'field truck'],
    goods: 'fruit',
  },
  {
    industry: 'Meat and poultry',
    nouns: ['Meats', 'Poultry', 'Provisions', 'Smokehouse', 'Butchers', 'Charcuterie'],
    places: ['hanging room', 'curing room', 'cutting room', 'deep freezer'],
    goods: 'meat',
  },
  {
    industry: 'Flowers',
    nouns: ['Floral Supply', 'Flowers', 'Nursery', 'Bulbs', 'Greenhouses', 'Gardens'],
    places: ['rose cooler', 'auction hall', 'prep room', 'rose truck'],
    goods: 'cut flowers',
  },
  {
    industry: 'Veterinary care',
    nouns: ['Veterinary Group', 'Animal Hospital', 'Pet Clinics', 'Equine Care', 'Vets', 'Animal Health'],
    places: ['drug fridge', 'blood bank', 'surgery store', 'mobile clinic'],
    goods: 'drugs and blood',
  },
  {
    industry: 'Breweries',
    nouns: ['Brewing', 'Cider', 'Winery', 'Distillery', 'Cellars', 'Kombucha'],
    places: ['glycol loop', 'lower cellar', 'hop store', 'barrel room'],
    goods: 'beer on the yeast',
  },
  {
    industry: 'Confectionery',
    nouns: ['Chocolate', 'Confectionery', 'Patisserie', 'Bakery', 'Ice Cream', 'Desserts'],
    places: ['tempering room', 'hardening tunnel', 'display case', 'store room'],
    goods: 'chocolate',
  },
  {
    industry: 'Catering',
    nouns: ['Catering', 'Kitchens', 'Canteens', 'Foods', 'Deli', 'Meals'],
    places: ['chill store', 'school van', 'prep kitchen', 'walk-in fridge'],
    goods: 'meals',
  },
];

export const nameStarts: readonly string[] =
  'Ash Birch Black Brack Bram Bren Calder Carr Clay Cold Crest Dal Dun East Elm Fair Fen Glen Grey Hal Harrow Hart Haver Hazel Holm Iron Kel Kings Lang Lark Lin Mar Mill Moor Nor Oak Orm Pel Pine Quill Red Rock Rook Rose Rush Sal Silver Stan Stone Sum Tarn Thorn Til Tor Wake Wal Wen West Whit Wil Win Wood Wren Yar'.split(
    ' ',
  );
export const nameEnds: readonly string[] =
  'beck borough bourne bridge brook bury combe cott croft dale den field ford gate ham haven holt hurst land leigh low mere mont more ridge shaw side stead ston stow thorpe ton vale wick well worth ley'.split(
    ' ',
  );

export interface City {
  city: string;
  state: string;
  zip: string;
  dial: string;
}
export const cities: readonly City[] = [
  ['Astoria', 'Oregon', '97103', '503'],
  ['Yakima', 'Washington', '98901', '509'],
  ['Savannah', 'Georgia', '31401', '912'],
  ['Durham', 'North Carolina', '27701', '919'],
  ['Green Bay', 'Wisconsin', '54301', '920'],
  ['Trenton', 'New Jersey', '08608', '609'],
  ['Boise', 'Idaho', '83702', '208'],
  ['Omaha', 'Nebraska', '68102', '402'],
  ['Hartford', 'Connecticut', '06103', '860'],
  ['Rockville', 'Maryland', '20850', '301'],
  ['Burlington', 'Vermont', '05401', '802'],
  ['Miami', 'Florida', '33101', '305'],
  ['Columbus', 'Ohio', '43215', '614'],
  ['Tampa', 'Florida', '33602', '813'],
  ['Pittsburgh', 'Pennsylvania', '15222', '412'],
  ['Portland', 'Oregon', '97209', '503'],
  ['Duluth', 'Minnesota', '55802', '218'],
  ['Kodiak', 'Alaska', '99615', '907'],
  ['Hershey', 'Pennsylvania', '17033', '717'],
  ['Bellingham', 'Washington', '98225', '360'],
  ['Missoula', 'Montana', '59802', '406'],
  ['Portland', 'Maine', '04101', '207'],
  ['Sacramento', 'California', '95814', '916'],
  ['Fresno', 'California', '93721', '559'],
  ['Santa Fe', 'New Mexico', '87501', '505'],
  ['Tucson', 'Arizona', '85701', '520'],
  ['Provo', 'Utah', '84601', '801'],
  ['Grand Rapids', 'Michigan', '49503', '616'],
  ['Des Moines', 'Iowa', '50309', '515'],
  ['Fargo', 'North Dakota', '58102', '701'],
  ['Rapid City', 'South Dakota', '57701', '605'],
  ['Wichita', 'Kansas', '67202', '316'],
  ['Tulsa', 'Oklahoma', '74103', '918'],
  ['Galveston', 'Texas', '77550', '409'],
  ['Mobile', 'Alabama', '36602', '251'],
  ['Biloxi', 'Mississippi', '39530', '228'],
  ['Charleston', 'South Carolina', '29401', '843'],
  ['Norfolk', 'Virginia', '23510', '757'],
  ['Gloucester', 'Massachusetts', '01930', '978'],
  ['Newport', 'Rhode Island', '02840', '401'],
].map(([city = '', state = '', zip = '', dial = '']) => ({ city, state, zip, dial }));

export const streets: readonly string[] =
  'Pier Street,Harbor Road,Mill Lane,Foundry Way,Orchard Avenue,Depot Street,Canal Street,Station Road,Market Street,Industrial Parkway,River Road,Quarry Road'.split(
    ',',
  );

export const firstNames: readonly string[] =
  'Ada Aisha Alba Amir Anders Anika Anouk Arjun Astrid Beatriz Bram Camila Carlos Celia Chidi Clara Daniel Daria Dev Edith Elias Emeka Emil Esther Farah Felix Freya Gabriel Greta Hana Hassan Henrik Ida Imani Iris Ivan Jamal Jana Joel Josefin Julian Kaito Karim Kira Lars Leila Lena Leo Lin Lucia Magnus Maia Malik Marek Marta Mateo Mina Miriam Nadia Nils Noor Olga Omar Oskar Paula Pavel Petra Priya Rafael Rania Rosa Ruben Samir Sanna Sara Selma Simon Sofia Soren Tara Teo Thandi Tobias Vera Viktor Wanda Yara Yusuf Zainab Zoe'.split(
    ' ',
  );
export const lastNames: readonly string[] =
  'Abara Adler Amin Arnold Bakke Barros Beck Bello Berg Blake Brandt Carver Castell Chen Cole Costa Dahl Dias Drake Eklund Ellis Farrow Fischer Flores Fuchs Garner Grant Haddad Hansen Hart Hayes Holt Hughes Ibarra Iyer Jansen Jensen Jordan Kamara Keller Khan Kim Klein Koch Lang Larsen Lind Lopez Lund Mbeki Mehta Meyer Mills Moreno Mori Nair Nash Novak Nunez Okoye Olsen Ortega Park Patel Pereira Petrov Pike Quinn Rahman Ramos Reid Reyes Rossi Roth Ruiz Sato Scholz Shah Silva Singh Sousa Stone Strand Suzuki Tanaka Torres Vance Vargas Vega Wagner Walsh Weiss Wells Winter Wolfe Yates Young Zeller'.split(
    ' ',
  );

export const jobs: readonly string[] = [
  'Purchasing',
  'Operations director',
  'Plant engineer',
  'Quality and audits',
  'Accounts payable',
  'Fleet manager',
  'Warehouse manager',
  'Maintenance lead',
  'Food safety manager',
  'Owner',
  'IT manager',
  'Site manager',
];

const rooms = ['## Site', 'Cold rooms', 'Doors to the outside', '## Rooms', 'Probes a room', 'Lowest temperature', 'Who gets the alarm'];
const trucks = ['## Fleet', 'Trucks', 'Compartments a truck', '## Trips', 'Longest trip in days', 'Delivery from'];

export const products: readonly {
  name: string;
  sku: string;
  price: number;
  category: string;
  description: string;
  pricingMetrics?: string[];
  tiers?: { name: string; unit: string }[];
}[] = [
  {
    name: 'Cold room logger',
    sku: 'HL-200',
    price: 420,
    category: 'Loggers',
    tiers: [
      { name: 'Logging', unit: 'a room' },
      { name: 'Monitored', unit: 'a room' },
    ],
    description: 'Two probes, a reading a minute, five years on one battery.',
    pricingMetrics: rooms,
  },
  {
    name: 'Freezer logger',
    sku: 'HL-280',
    price: 680,
    category: 'Loggers',
    description: 'Certified down to minus 80 °C.',
    pricingMetrics: rooms,
  },
  {
    name: 'Truck sensor',
    sku: 'HT-110',
    price: 540,
    category: 'Transport',
    description: 'Reads air and door, keeps a trip of three weeks.',
    pricingMetrics: trucks,
  },
  { name: 'Dock door sensor', sku: 'HD-40', price: 190, category: 'Transport', description: 'Tells how long a dock door stood open.' },
  { name: 'Glycol probe', sku: 'HP-60', price: 145, category: 'Probes', description: 'For tanks and loops, with 30 m of cable.' },
  { name: 'Spare probe', sku: 'HP-10', price: 65, category: 'Probes', description: 'Calibrated, with its certificate.' },
  { name: 'Gateway', sku: 'HG-1', price: 890, category: 'Network', description: 'One for a site of up to 60 loggers.' },
  { name: 'Satellite gateway', sku: 'HG-9', price: 2450, category: 'Network', description: 'For boats and fields without a network.' },
  { name: 'Monitoring, a year', sku: 'HM-12', price: 1560, category: 'Service', description: 'Alarms by phone, reports for the auditor.' },
  { name: 'Calibration visit', sku: 'HV-1', price: 720, category: 'Service', description: 'An engineer on site for a day.' },
];
