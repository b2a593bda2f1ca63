/*
 * Passes tryRoutes index 3 of 4, the highest index below four.
 */
import { tryRoutes } from '../../../../tools/testing/strange-input.ts';

tryRoutes(3, 4);
