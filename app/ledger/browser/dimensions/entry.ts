// What classes, locations, dimensions and custom fields offer to the page.
import type { AreaEntry } from '../../../frame/browser/entries.ts';

/**
 * At the top only a type is imported; the screens come through import() inside functions, so
 * reading this entry loads none of them. Names and modal ids are plain strings here, so whoever
 * renames an export or a modal has to change them by hand.
 */
export const entry: AreaEntry = {
  modals: [
    { id: 'classLocationModal', load: () => import('./classes-locations.ts') },
    { id: 'customDimensionModal', load: () => import('./dimensions.ts') },
    { id: 'dimensionValueModal', load: () => import('./dimension-values.ts') },
    { id: 'customFieldModal', load: () => import('./custom-field-definitions.ts') },
  ],
  published: [
    {
      names: [
        'loadTrackingSettings',
        'populateClassDropdowns',
        'populateLocationDropdowns',
        'updateJournalClassLocationVisibility',
      ],
      // dimensions.ts imports this module too, for reloadTracking. A module is evaluated once, so
      // both ways lead to the same instance and its state.
      load: () => import('./class-location-fields.ts'),
    },
    {
      names: [
        'deleteClass',
        'deleteTrackingLocation',
        'loadClassesList',
        'loadLocationsList',
        'openClassModal',
        'openLocationModal',
        'renderClassesList',
        'renderLocationsList',
        'saveClassLocation',
        'saveTrackingSettings',
        'toggleClassActive',
        'toggleLocationActive',
      ],
      load: () => import('./classes-locations.ts'),
    },
    {
      names: [
        'deleteCustomDimension',
        'loadTrackingDimensions',
        'openCustomDimensionModal',
        'renameCustomDimension',
        'saveCustomDimension',
        'toggleDimensionEnabled',
        'toggleDimensionRequired',
        'toggleDimensionValuesPanel',
      ],
      // Each name has to be an export of this module. The page calls them as global functions, as
      // in window.loadTrackingDimensions().
      load: () => import('./dimensions.ts'),
    },
    {
      names: [
        'deleteDimensionValue',
        'editDimensionValue',
        'loadDimensionValues',
        'openDimensionValueModal',
        'saveDimensionValue',
        'toggleDimensionValueActive',
      ],
      // This module also comes along with dimensions.ts, which imports it to fill the open panels.
      load: () => import('./dimension-values.ts'),
    },
    {
      names: ['dpInvalidateValuesCache', 'dpLoadDimensions', 'dpLoadValues', 'dpRenderHeaderPickers'],
      load: () => import('./dimension-pickers.ts'),
    },
    {
      names: [
        'getCustomFieldValuesForEntity',
        'renderCustomFieldValuesReadOnly',
        'renderCustomFieldsForEntity',
        'saveCustomFieldValues',
      ],
      load: () => import('./custom-fields.ts'),
    },
    {
      names: [
        'deleteCustomFieldDefinition',
        'editCustomFieldDefinition',
        'loadCustomFieldDefinitions',
        'openAddCustomFieldModal',
        'saveCustomFieldDefinition',
        'toggleCustomFieldOptions',
      ],
      load: () => import('./custom-field-definitions.ts'),
    },
  ],
  settings: [
    {
      section: 'tracking-dimensions',
      title: 'Classes and locations',
      // This block and the next share the section "tracking-dimensions", so showing that section
      // brings up both. Each loads its module first and then draws into the container it is given.
      show: async (container) => (await import('./classes-locations.ts')).showClassesAndLocations(container),
    },
    {
      section: 'tracking-dimensions',
      title: 'All dimensions',
      show: async (container) => (await import('./dimensions.ts')).showTrackingDimensions(container),
    },
    {
      section: 'custom-fields',
      title: 'Fields of your own',
      // A section of its own, so opening the tracking dimensions doesn't call for this module.
      show: async (container) => (await import('./custom-field-definitions.ts')).showCustomFieldDefinitions(container),
    },
  ],
};
