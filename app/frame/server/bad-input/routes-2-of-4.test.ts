/*
 * Passes tryRoutes index 1 of 4, since indexes start at zero.
 */
import { tryRoutes } from '../../../../tools/testing/strange-input.ts';

tryRoutes(1, 4);
