import unittest

from agreement import agreement_test
from pictures import PROCESSOR

Agreement = agreement_test(PROCESSOR)

if __name__ == "__main__":
    unittest.main()
