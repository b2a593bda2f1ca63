// The brands that the program is delivered under, as far as pages may know them.

export interface PublicBranding {
  app: { name: string; nameShort: string; nameTechnical: string; tagline: string };
  company: { name: string; website: string; supportEmail: string };
  visuals: { logo: string; logoLight: string; favicon: string };
  features: { relayService: string };
  legal: Record<string, string>;
  social: Record<string, string>;
  whiteLabel: { showPoweredBy: boolean; poweredByText: string; partnerName: string };
}

const visuals = { logo: '/icons/logo.svg', logoLight: '/icons/logo-light.svg', favicon: '/favicon.ico' };

/** The brand that the program is sold under, and what every page shows until the server has named another. */
export const productBranding: PublicBranding = {
  app: {
    name: 'Corvanta Pro',
    nameShort: 'Corvanta',
    nameTechnical: 'corvanta-pro',
    tagline: 'Accounting for every company you keep',
  },
  company: { name: 'Corvanta', website: 'https://corvanta.example', supportEmail: 'support@corvanta.example' },
  visuals,
  features: { relayService: 'Corvanta Mail' },
  legal: {},
  social: {},
  whiteLabel: { showPoweredBy: true, poweredByText: 'Powered by Corvanta Pro', partnerName: '' },
};

/** The maker's own brand. */
export const makerBranding: PublicBranding = {
  app: {
    name: 'Velmora',
    nameShort: 'Velmora',
    nameTechnical: 'velmora',
    tagline: 'Accounting for every company you keep',
  },
  company: { name: 'Velmora', website: 'https://velmora.example', supportEmail: 'support@velmora.example' },
  visuals,
  features: { relayService: 'Velmora Mail' },
  legal: {},
  social: {},
  whiteLabel: { showPoweredBy: true, poweredByText: 'Powered by Velmora', partnerName: '' },
};
